#include "registration/handlers.hpp"

namespace zelto::registration {

async::Awaitable<> handle(RegistrationState&, command::PeerEnded) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, server::Closed) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, server::SessionEnding) {
  co_return;
}

}  // namespace zelto::registration
