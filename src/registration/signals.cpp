#include "registration/handlers.hpp"

namespace zelto::registration {

async::Awaitable<> handle(RegistrationState&, command::PeerSignal) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, server::Signal) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, server::PeerRenewed) {
  co_return;
}

}  // namespace zelto::registration
