#include "registration/handlers.hpp"

namespace zelto::registration {

async::Awaitable<> handle(RegistrationState&, server::Error) {
  co_return;
}

}  // namespace zelto::registration
