#pragma once

#include <xcb/damage.h>

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "base/clock.hpp"
#include "platform/displays.hpp"
#include "platform/linux/x11_composition.hpp"
#include "platform/linux/x11_connection.hpp"
#include "platform/linux/x11_left_out_windows.hpp"

namespace zelto::platform {

/// A copy of a rectangle of an X screen that fetches only what changed since the last time. It has a connection of its
/// own, since it waits for events.
class X11AreaCopy {
public:
  static Result<std::unique_ptr<X11AreaCopy>> open(const std::string& display, const Rectangle& area);
  ~X11AreaCopy();
  X11AreaCopy(const X11AreaCopy&) = delete;
  X11AreaCopy& operator=(const X11AreaCopy&) = delete;

  const X11Connection& connection() const { return *x_; }

  /// True when the screen has the pixels that the engine works with.
  bool is_bgra() const { return is_bgra_; }

  /// Servers that cannot tell of changes are looked at again each time.
  bool hears_of_changes() const { return damage_ != XCB_NONE; }

  /// False when nothing changed since the last `refresh`. Changes that come close together are put into one.
  Result<bool> wait_for_change(Duration limit);

  /// Packed rows of what the rectangle shows now, valid until the next call.
  Result<std::span<const std::uint8_t>> refresh();

private:
  struct Rows {
    std::uint32_t first;
    std::uint32_t end;
  };

  X11AreaCopy(std::shared_ptr<X11Connection> x, const Rectangle& area)
      : x_(std::move(x)), area_(area), left_out_(*x_) {}
  Result<void> prepare();
  Result<void> prepare_memory();
  Result<void> watch(xcb_window_t screen);
  void read_events();
  Result<void> take_damage();
  void add_rows(Rows rows);
  void add_part(const Rectangle& part);
  Result<void> choose_source();
  Result<void> fetch(Rows rows);

  std::shared_ptr<X11Connection> x_;
  const Rectangle area_;
  bool is_bgra_ = false;
  std::span<std::uint8_t> memory_;
  std::uint32_t segment_ = XCB_NONE;       // the server's name for the memory, when it can write there
  xcb_window_t screen_ = XCB_NONE;         // what the screen is copied from
  xcb_damage_damage_t damage_ = XCB_NONE;  // of it
  xcb_xfixes_region_t damaged_parts_ = XCB_NONE;
  xcb_xfixes_region_t hidden_parts_ = XCB_NONE;  // that changed beneath what pictures leave out
  bool has_news_ = false;
  X11LeftOutWindows left_out_;
  std::uint64_t known_version_ = 0;              // of those windows
  std::unique_ptr<X11Composition> composition_;  // while the screen shows what pictures leave out
  bool has_picture_ = false;                     // in the memory
  std::vector<Rows> changed_;                    // apart from each other and in order
  Instant last_look_{};
};

}  // namespace zelto::platform
