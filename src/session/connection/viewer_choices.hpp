#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "async/cell.hpp"
#include "base/clock.hpp"
#include "wire/drawing_message.hpp"
#include "wire/input_event.hpp"

namespace zelto::session {

/// A display that the viewer chose, and the one that it sees: another one stands in for it while it is unplugged. Both
/// by their ids.
struct ChosenDisplay {
  std::string id;
  std::string shown = id;
};

/// What a viewer chose to see and hear of this computer. A part of the session, so that the picture does not jump and a
/// talk goes on when another connection carries it: whoever takes the viewer's wishes sets it, and the present
/// connection follows.
struct ViewerChoices {
  enum class Quality : std::uint8_t { automatic, speed, quality };

  async::Cell<ChosenDisplay> display;  // empty until the viewer has been told which one it gets
  async::Cell<Quality> quality{Quality::automatic};
  async::Cell<std::optional<wire::drawing::Point>> pointer;  // where the viewer points on that display
  async::Cell<bool> sound{true};
  async::Cell<bool> voice{false};  // at both sides: the people talk to each other
};

/// Whoever asks for this is heard no longer, whatever becomes of the request.
inline constexpr std::string_view end_of_talk = "voice:off";
inline bool is_end_of_talk(const wire::InputEvent& event) {
  const auto* const action = std::get_if<wire::input::Action>(&event);
  return action != nullptr && action->name == end_of_talk;
}

/// When the viewer of a session last did something. A part of the session.
class ViewerActivity {
public:
  void note(BootInstant now = BootClock::now()) { last_ = now; }
  BootInstant last() const { return last_; }

private:
  std::atomic<BootInstant> last_ = BootClock::now();
};

}  // namespace zelto::session
