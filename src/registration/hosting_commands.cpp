#include "registration/handlers.hpp"

namespace zelto::registration {

async::Awaitable<> handle(RegistrationState&, command::SetUnattended) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, command::CheckPairing) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, command::QueryPresence) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, command::PrewarmTransport) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, command::StopPrewarm) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, command::AgentReport) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, command::ChangeSupportCode) {
  co_return;
}

}  // namespace zelto::registration
