#include "registration/handlers.hpp"

namespace zelto::registration {

async::Awaitable<> handle(RegistrationState&, command::Decide) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, command::DecideJoin) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, command::InviteColleague) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, command::SwitchSides) {
  co_return;
}

async::Awaitable<> handle(RegistrationState&, command::RemoveColleague) {
  co_return;
}

}  // namespace zelto::registration
