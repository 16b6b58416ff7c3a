#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "platform/failure.hpp"

namespace zelto::platform {

struct Rectangle {
  std::int32_t left = 0;
  std::int32_t top = 0;
  std::uint32_t width = 0;
  std::uint32_t height = 0;
  bool operator==(const Rectangle&) const = default;
};

/// One output of a graphics adapter, with its edges on the desktop.
struct DisplayOutput {
  std::string name;
  std::uint32_t adapter = 0;
  std::uint32_t output = 0;
  bool is_attached = true;
  std::int32_t left = 0;
  std::int32_t top = 0;
  std::int32_t right = 0;
  std::int32_t bottom = 0;
};

/// What the mouse pointer looks like, as far as programs agree on it.
enum class PointerShape {
  arrow,
  ibeam,
  pointing,
  resize_ew,
  resize_ns,
  resize_nwse,
  resize_nesw,
  crosshair,
  wait,
  grab,
  not_allowed,
};

/// The displays of the desktop that the calling thread works on.
class Displays {
public:
  virtual ~Displays() = default;

  /// All outputs, by adapter and then by output.
  virtual Result<std::vector<DisplayOutput>> outputs() = 0;

  /// The area that pointer positions are measured on.
  virtual Result<Rectangle> virtual_bounds() = 0;

  virtual Result<PointerShape> pointer_shape() = 0;

  /// Says when the pointer may look different, on a thread of its own, until the result goes. Both may block. Empty
  /// where nobody tells.
  virtual std::shared_ptr<void> watch_pointer(std::function<void()> /*on_change*/) { return nullptr; }
};

}  // namespace zelto::platform
