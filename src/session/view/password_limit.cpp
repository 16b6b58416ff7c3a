#include "session/view/password_limit.hpp"

#include <algorithm>

namespace zelto::session {

std::optional<PasswordSession> PasswordLimit::countdown(const Moment& now) const {
  if (!end) return opened_with_password ? std::optional(PasswordSession()) : std::nullopt;
  const auto left = std::chrono::duration_cast<std::chrono::seconds>(std::max(*end - now.instant, Duration::zero()));
  const auto seconds = static_cast<std::uint64_t>(left.count());
  return PasswordSession{format_utc_timestamp(now.unix_time + seconds), seconds};
}

}  // namespace zelto::session
