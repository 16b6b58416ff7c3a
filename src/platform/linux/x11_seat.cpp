#include "platform/linux/x11_seat.hpp"

#include <cstdlib>
#include <mutex>

#include "platform/linux/active_display.hpp"
#include "platform/linux/login_service.hpp"
#include "platform/linux/pulse_sound.hpp"
#include "platform/linux/x11_clipboard.hpp"
#include "platform/linux/x11_devices.hpp"
#include "platform/linux/x11_displays.hpp"
#include "platform/linux/x11_input.hpp"
#include "platform/linux/x11_overlay.hpp"
#include "platform/linux/x11_protections.hpp"
#include "platform/linux/x11_screen.hpp"
#include "platform/linux/x11_typist.hpp"

namespace zelto::platform {
namespace {

class X11Seat : public Seat {
public:
  X11Seat(std::shared_ptr<X11Desktops> desktops, std::string own_display, std::string sound_server)
      : desktops_(std::move(desktops)),
        displays_(desktops_),
        screen_(desktops_),
        clipboard_(desktops_),
        protections_(desktops_),
        computer_(std::move(own_display)),
        sound_(std::move(sound_server)) {}

  InputDesktops& desktops() override { return *desktops_; }
  Displays& displays() override { return displays_; }
  ScreenSource& screen() override { return screen_; }
  Clipboard& clipboard() override { return clipboard_; }
  Protections& protections() override { return protections_; }
  Computer& computer() override { return computer_; }
  SoundDevices& sound() override { return sound_; }

  std::unique_ptr<InputSink> open_input() override {
    const std::lock_guard lock(mutex_);
    // An engine that crashed could not let go of what its viewer held.
    if (const auto x = desktops_->connection(); x && !std::exchange(has_had_input_, true)) let_go_for_programs(**x);
    auto typist = typist_.lock();
    if (!typist) typist_ = typist = std::make_shared<X11Typist>();
    return std::make_unique<X11Input>(desktops_, std::move(typist), held_by_all_);
  }

  Result<std::unique_ptr<Overlay>> open_overlay(const Rectangle& area, std::string_view title) override {
    return open_x11_overlay(desktops_, area, title);
  }

private:
  std::shared_ptr<X11Desktops> desktops_;
  X11Displays displays_;
  X11Screen screen_;
  X11Clipboard clipboard_;
  X11Protections protections_;
  LoginService computer_;
  PulseSound sound_;
  std::mutex mutex_;
  bool has_had_input_ = false;
  const std::shared_ptr<X11HeldByAll> held_by_all_ = std::make_shared<X11HeldByAll>();
  std::weak_ptr<X11Typist> typist_;  // one for all sinks, or they would take each other's keys
};

}  // namespace

std::shared_ptr<Seat> x11_seat(std::string own_display, X11Desktops::ActiveDisplay active, std::string sound_server) {
  return std::make_shared<X11Seat>(std::make_shared<X11Desktops>(own_display, std::move(active)), own_display,
                                   std::move(sound_server));
}

std::shared_ptr<Seat> x11_seat(const std::string& display, std::string sound_server) {
  return x11_seat(display, [display] { return Result<std::string>(display); }, std::move(sound_server));
}

std::shared_ptr<Seat> this_seat() {
  static std::mutex mutex;
  [[clang::no_destroy]] static std::weak_ptr<Seat> present;
  const std::lock_guard lock(mutex);
  auto seat = present.lock();
  if (!seat) {
    const char* const variable = std::getenv("DISPLAY");
    std::string display = variable != nullptr ? variable : "";
    present = seat = x11_seat(display, ActiveDisplay(display));
  }
  return seat;
}

}  // namespace zelto::platform
