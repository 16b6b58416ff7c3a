#pragma once

#include <string>

#include "registration/registration_state.hpp"

namespace zelto::registration {

/// Tells the service that this new connection will not come about. An older service takes that for a closed session.
async::Awaitable<> refuse_renewal(RegistrationState& state, LinkId session_id);

/// The new connection of a session came to nothing: the one before carries on, and the service is told. False when that
/// is not possible, since there was none or it has ended.
async::Awaitable<bool> give_up_renewal(RegistrationState& state, LinkId session_id, std::string reason);

/// This one connection will not come about: the one before carries on, or the session ends.
async::Awaitable<> give_up_connection(RegistrationState& state, LinkId session_id, std::string reason);

/// Takes a step of this connection. Unless the line to the service is at fault, a failure concerns it alone.
async::Awaitable<> give_up_at_failure(RegistrationState& state, LinkId session_id, async::Awaitable<> step);

}  // namespace zelto::registration
