#include "registration/handlers.hpp"

namespace zelto::registration {

async::Awaitable<> handle(RegistrationState&, command::Request) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, command::JoinSession) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, command::AskAgain) {
  co_return;
}

async::Awaitable<> repeat_requests(RegistrationState&) {
  co_return;
}

}  // namespace zelto::registration
