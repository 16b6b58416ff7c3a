#include "registration/handlers.hpp"

namespace zelto::registration {

async::Awaitable<bool> handle_held_command(RegistrationState&, const session::RegistrationCommand&) {
  co_return false;
}

async::Awaitable<> handle(RegistrationState&, server::Resumed) {
  co_return;
}

async::Awaitable<> end_unconfirmed_sessions(RegistrationState&) {
  co_return;
}

}  // namespace zelto::registration
