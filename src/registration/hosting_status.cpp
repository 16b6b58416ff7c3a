#include "registration/handlers.hpp"

namespace zelto::registration {

async::Awaitable<> announce_ready(RegistrationState&) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, server::SupportCode) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, server::PairingStatus) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, server::UnattendedStatus) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, server::SupportHostStatus) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, server::Presence) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, server::Agent) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, server::DevicePolicy) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, server::EarlyIce) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, server::Prewarm) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, server::RenewAgain) {
  co_return;
}

}  // namespace zelto::registration
