#include "session/session.hpp"

namespace zelto::session {

bool Session::may_continue(const Moment& now) const {
  if (ended_.is_raised() || permit_.stop().is_raised()) return false;
  const bool has_time_left = now.instant - facts.started < longest_time;
  if (has_time_left && now.unix_time < peer_expiry_ && permit_.is_current(now)) return true;
  end();
  return false;
}

}  // namespace zelto::session
