#include "registration/handlers.hpp"

namespace zelto::registration {

async::Awaitable<> handle(RegistrationState&, server::Ice) {
  co_return;
}

void forget_old_leases(RegistrationState&) {}

async::Awaitable<> request_queued_leases(RegistrationState&) {
  co_return;
}

}  // namespace zelto::registration
