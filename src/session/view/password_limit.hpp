#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json.hpp"
#include "session/moment.hpp"

namespace zelto::session {

/// The time that is left of a session. Both are missing until the service has said when it ends.
struct PasswordSession {
  std::optional<std::string> ends_at;
  std::optional<std::uint64_t> seconds_left;
};
constexpr auto json_record(json::Tag<PasswordSession>) {
  return json::record(json::field("ends_at", &PasswordSession::ends_at),
                      json::field("seconds_left", &PasswordSession::seconds_left));
}

/// A session that was opened with a one-time password does not last for ever.
struct PasswordLimit {
  bool opened_with_password = false;
  std::optional<BootInstant> end;

  /// Nothing for a session without limit.
  std::optional<PasswordSession> countdown(const Moment& now) const;
};

}  // namespace zelto::session
