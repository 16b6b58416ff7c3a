#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <vector>

#include "base/uuid.hpp"

namespace zelto::host {

/// Remembers which input sessions hold which key or button down, so that several hands on one key press it once, and
/// release it when the last of them lets go.
class PressTracker {
public:
  /// A key by its usage, or a mouse button.
  struct Code {
    enum class Kind : std::uint8_t { key, button } kind;
    std::uint16_t number;
    auto operator<=>(const Code&) const = default;
  };

  /// Whether a press by this session is to reach the system: not when only others hold the code.
  bool press_reaches_system(Code code, const Uuid& session) const;

  /// To be told of each press, once the system has taken it where it had to.
  void note_press(Code code, const Uuid& session) { holders_[code].insert(session); }

  /// Whether a release by this session is to reach the system: only when nobody else holds the code.
  bool release_reaches_system(Code code, const Uuid& session) const;

  void note_release(Code code, const Uuid& session);

  /// What is left to release when a session ends.
  std::vector<Code> held_by(const Uuid& session) const;

private:
  std::map<Code, std::set<Uuid>> holders_;
};

}  // namespace zelto::host
