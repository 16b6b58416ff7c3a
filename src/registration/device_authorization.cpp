#include "registration/handlers.hpp"

namespace zelto::registration {

async::Awaitable<> handle(RegistrationState&, server::Renewed) {
  co_return;
}

void check_device_authorization(RegistrationState&) {}

async::Awaitable<> renew_device_authorization(RegistrationState&) {
  co_return;
}

}  // namespace zelto::registration
