#pragma once

#include <string>

#include "registration/registration_state.hpp"

namespace zelto::registration {

/// The new connection of a session came to nothing: the one before carries on, and the service is told. False when that
/// is not possible, since there was none or it has ended.
async::Awaitable<bool> give_up_renewal(RegistrationState& state, Uuid session_id, std::string reason);

}  // namespace zelto::registration
