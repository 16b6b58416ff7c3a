#include "registration/handlers.hpp"

namespace zelto::registration {

async::Awaitable<> handle(RegistrationState&, server::Accepted) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, server::Restarted) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, command::RenewConnection) {
  co_return;
}

async::Awaitable<> watch_main_session(RegistrationState&) {
  co_return;
}

async::Awaitable<> watch_further_sessions(RegistrationState&) {
  co_return;
}

}  // namespace zelto::registration
