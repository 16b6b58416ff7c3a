#include "registration/handlers.hpp"

namespace zelto::registration {

async::Awaitable<> handle(RegistrationState&, server::Requested) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, server::Invited) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, server::InviteStatus) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, server::Switched) {
  co_return;
}

async::Awaitable<> forget_old_invitations(RegistrationState&) {
  co_return;
}

}  // namespace zelto::registration
