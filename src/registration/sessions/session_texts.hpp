#pragma once

#include <cstdint>
#include <string>

#include "wire/server_message.hpp"

namespace zelto::registration {

/// What the person reads when the service has closed a session.
std::string session_closed_message(wire::CloseReason reason);

/// The same so many seconds before a session ends that was opened with a one-time password.
std::string support_session_limit_notice(std::uint32_t seconds_left);

}  // namespace zelto::registration
