/*
 * Puts into words why a session was closed or how soon it will end.
 */
#include "registration/sessions/session_texts.hpp"

#include <fmt/format.h>

namespace zelto::registration {

std::string session_closed_message(wire::CloseReason reason) {
  if (reason == wire::CloseReason::expired) return "The support session reached its 2-hour limit.";
  return fmt::format("Session closed: {}", wire::name_of(reason));
}

std::string support_session_limit_notice(std::uint32_t seconds_left) {
  // Rounds up without adding to seconds_left, which could overflow: 60 gives 1, 61 gives 2. A 0 is
  // shown as "1 minute" below.
  const std::uint32_t minutes = seconds_left / 60 + (seconds_left % 60 != 0 ? 1 : 0);
  return fmt::format("This support session ends in {} (support password limit). Ask for a new password to continue.",
                     minutes <= 1 ? "1 minute" : fmt::format("{} minutes", minutes));
}

}  // namespace zelto::registration
