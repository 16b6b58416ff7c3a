#pragma once

#include "registration/registration_state.hpp"

namespace zelto::registration {

/// Registers this computer over the open connection and serves it until that ends, always with a `SessionError`. An
/// `EngineError` says what will not pass by itself.
async::Awaitable<> run_registration(RegistrationState& state);

}  // namespace zelto::registration
