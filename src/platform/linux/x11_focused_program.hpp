#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "base/clock.hpp"
#include "platform/linux/x11_connection.hpp"

namespace zelto::platform {

/// The program that gets what is typed. Programs answer a window manager who asks whether they still react; the answer
/// comes after everything that was typed before, so it tells how far they have read.
class X11FocusedProgram {
public:
  static std::unique_ptr<X11FocusedProgram> open(const std::string& display);

  /// False when the program does not answer such questions, or not in time.
  bool has_read_everything(Duration limit);

private:
  explicit X11FocusedProgram(std::shared_ptr<X11Connection> x) : x_(std::move(x)) {}

  /// The window with the focus, or the one around it that answers.
  std::optional<xcb_window_t> window_that_answers() const;
  bool answers(xcb_window_t window) const;

  std::shared_ptr<X11Connection> x_;
  xcb_atom_t protocols_ = XCB_ATOM_NONE;
  xcb_atom_t ping_ = XCB_ATOM_NONE;
  std::uint32_t questions_ = 0;
};

}  // namespace zelto::platform
