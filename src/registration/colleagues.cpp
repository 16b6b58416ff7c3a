#include "registration/handlers.hpp"

namespace zelto::registration {

async::Awaitable<bool> handle_colleague_message(RegistrationState&, const wire::ServerMessage&) {
  co_return false;
}

async::Awaitable<> watch_colleagues(RegistrationState&) {
  co_return;
}

}  // namespace zelto::registration
