#include "registration/handlers.hpp"

namespace zelto::registration {

async::Awaitable<> handle(RegistrationState&, server::Consent) {
  co_return;
}

}  // namespace zelto::registration
