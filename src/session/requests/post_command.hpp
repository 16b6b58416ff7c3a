#pragma once

#include <string_view>

#include "session/view/engine_shared_state.hpp"

namespace zelto::session {

inline constexpr std::string_view connect_first = "Connect this device first";
inline constexpr std::string_view service_is_busy = "The connection service is busy";

/// Hands a command to the registration without waiting. Ends with the first sentence when this computer is not
/// registered, and with the second when too much is asked of the registration already.
void post_registration_command(const EngineSharedState& shared, RegistrationCommand command,
                               std::string_view when_disconnected = "The device is disconnected",
                               std::string_view when_busy = service_is_busy);

}  // namespace zelto::session
