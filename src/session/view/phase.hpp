#pragma once

#include "base/json.hpp"

namespace zelto::session {

/// What the engine or one of its sessions is doing.
enum class Phase {
  offline,
  connecting,
  ready,
  error,
  asking,
  incoming,
  outgoing,
  deciding,
  negotiating,
  active,
  reconnecting,
  closing,
};
constexpr auto json_words(json::Tag<Phase>) {
  return json::words<Phase>({{"offline", Phase::offline},
                             {"connecting", Phase::connecting},
                             {"ready", Phase::ready},
                             {"error", Phase::error},
                             {"asking", Phase::asking},
                             {"incoming", Phase::incoming},
                             {"outgoing", Phase::outgoing},
                             {"deciding", Phase::deciding},
                             {"negotiating", Phase::negotiating},
                             {"active", Phase::active},
                             {"reconnecting", Phase::reconnecting},
                             {"closing", Phase::closing}});
}

/// Whether somebody would be disturbed if the engine stopped now.
constexpr bool session_phase_is_live(Phase phase) {
  switch (phase) {
    case Phase::incoming:
    case Phase::outgoing:
    case Phase::negotiating:
    case Phase::active:
    case Phase::reconnecting:
    case Phase::closing:
      return true;
    default:
      return false;
  }
}

}  // namespace zelto::session
