#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

namespace zelto::platform {

/// A key by its place on the keyboard: the scan code of set 1, or for the few keys without one the virtual key.
struct KeyPlace {
  std::uint8_t scan = 0;
  bool is_extended = false;
  std::uint8_t virtual_key = 0;
  bool operator==(const KeyPlace&) const = default;
};

enum class WheelAxis { vertical, horizontal };
enum class MouseButton { left, middle, right, back, forward };

/// Hands that type and point on the desktop of the calling thread. The answer tells whether the system took the event.
/// Whatever was pressed stays down until the last sink that pressed it lets go.
class InputSink {
public:
  virtual ~InputSink() = default;

  virtual bool send_key(KeyPlace key, bool down) = 0;

  /// The place of a key that is known by its virtual key; scan code 0 when this keyboard lacks it.
  virtual KeyPlace place_of_virtual_key(std::uint8_t virtual_key) = 0;

  /// From 0 to 65535 across the virtual bounds of the displays.
  virtual bool move_pointer(std::uint16_t x, std::uint16_t y) = 0;
  virtual bool send_button(MouseButton button, bool down) = 0;

  /// 120 is one notch: away from the person, or to the right.
  virtual bool turn_wheel(WheelAxis axis, int amount) = 0;

  enum class Typed { all, stopped, refused };

  /// Types valid UTF-8 in any script, whatever the keyboard's layout. Asks before each character whether to go on.
  virtual Typed type_text(std::string_view text, const std::function<bool()>& may_go_on) = 0;
};

}  // namespace zelto::platform
