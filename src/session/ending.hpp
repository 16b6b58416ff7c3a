#pragma once

#include <optional>
#include <string>

#include "async/cell.hpp"
#include "async/stop_flag.hpp"

/// How the connections of a session end, and whether the session ends with them.
namespace zelto::session {

/// What the registration and one connection of a session tell each other while the connection lives. Copies share it.
struct ConnectionFlags {
  async::StopFlag stop;               // the connection is to end
  async::Cell<bool> hold_end{false};  // while set, another connection takes over
  async::StopFlag done;               // nothing of the connection is left
  async::StopFlag broken;             // nothing comes by it any more
  async::StopFlag shown;              // the viewer sees the screen
  async::Cell<bool> silent{false};    // nothing has come by it for some seconds

  bool may_carry() const { return !stop.is_raised() && !done.is_raised(); }
};

struct Ending {
  enum class Cause {
    told,       // by the registration or its session
    peer_left,  // and nobody else says that the session is over
    given_up,   // by this side, while the peer could still hear it
    broken,     // the line failed
  };

  Cause cause = Cause::told;
  std::string sentence;  // for the person, unless it was told to end
};

/// The session's other connection, while there are two.
enum class OtherConnection { none, takes_over, still_carries };

/// Beside the connection with these flags, which was to replace the other one, if any.
inline OtherConnection other_connection(const ConnectionFlags& own, const std::optional<ConnectionFlags>& replaced) {
  if (own.hold_end.get()) return OtherConnection::takes_over;
  return replaced && replaced->may_carry() ? OtherConnection::still_carries : OtherConnection::none;
}

constexpr bool ends_session(Ending::Cause cause, OtherConnection other) {
  return other == OtherConnection::none || (other == OtherConnection::still_carries && cause == Ending::Cause::told);
}

}  // namespace zelto::session
