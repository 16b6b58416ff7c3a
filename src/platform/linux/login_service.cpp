#include "platform/linux/login_service.hpp"

#include <algorithm>
#include <chrono>
#include <functional>
#include <thread>

#include "platform/console.hpp"
#include "platform/linux/login_session.hpp"
#include "platform/linux/message_bus.hpp"

namespace zelto::platform {
namespace {

using std::chrono::milliseconds;

constexpr BusObject manager{"org.freedesktop.login1", "/org/freedesktop/login1", "org.freedesktop.login1.Manager"};

/// Each desktop has its own.
constexpr BusObject screen_savers[] = {
    {"org.freedesktop.ScreenSaver", "/org/freedesktop/ScreenSaver", "org.freedesktop.ScreenSaver"},
    {"org.gnome.ScreenSaver", "/org/gnome/ScreenSaver", "org.gnome.ScreenSaver"},
    {"org.mate.ScreenSaver", "/org/mate/ScreenSaver", "org.mate.ScreenSaver"},
    {"org.xfce.ScreenSaver", "/org/xfce/ScreenSaver", "org.xfce.ScreenSaver"},
};
constexpr BusObject screen_saver_of_cinnamon{"org.cinnamon.ScreenSaver", "/org/cinnamon/ScreenSaver",
                                             "org.cinnamon.ScreenSaver"};

/// Nobody tells of it in a way that all desktops share, so this looks from time to time.
bool comes_true(Duration limit, const std::function<bool()>& condition) {
  const Instant end = SteadyClock::now() + limit;
  while (!condition()) {
    if (SteadyClock::now() >= end) return false;
    std::this_thread::sleep_for(milliseconds(50));
  }
  return true;
}

/// GNOME's sign-in screen doesn't tell the service which server a session has.
std::string session_to_lock(const std::string& display) {
  std::string session = login_session_of(display);
  return session.empty() ? session_by_terminal(display) : session;
}

/// The service only passes the wish on, and succeeds even when no program takes it.
bool lock_session(const std::string& session) {
  const auto bus = MessageBus::of_computer();
  if (!bus || !bus->call(manager, "LockSession", "s", session.c_str())) return false;
  const auto found = bus->call(manager, "GetSession", "s", session.c_str());
  const char* path = nullptr;
  if (!found || sd_bus_message_read(found->get(), "o", &path) < 0) return false;
  const BusObject object{manager.service, path, "org.freedesktop.login1.Session"};
  return comes_true(milliseconds(3000), [&] { return bus->flag(object, "LockedHint").value_or(false); });
}

bool becomes_active(const MessageBus& bus, const BusObject& screen_saver) {
  return comes_true(milliseconds(1000), [&] {
    const auto reply = bus.call(screen_saver, "GetActive", "");
    int active = 0;
    return reply && sd_bus_message_read(reply->get(), "b", &active) >= 0 && active != 0;
  });
}

/// Its screen saver is there only while it is needed. It wants a message to show, and tells the login service nothing.
bool lock_cinnamon() {
  constexpr BusObject names{"org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus"};
  const auto bus = MessageBus::of_desktop();
  if (!bus || !bus->call(names, "GetNameOwner", "s", "org.Cinnamon")) return false;
  (void)bus->call(names, "StartServiceByName", "su", screen_saver_of_cinnamon.service, 0);
  const auto takes_wish = [&] { return bus->call(screen_saver_of_cinnamon, "Lock", "s", "").has_value(); };
  return comes_true(milliseconds(3000), takes_wish) && becomes_active(*bus, screen_saver_of_cinnamon);
}

bool lock_by_screen_saver() {
  const auto bus = MessageBus::of_desktop();
  return bus && std::ranges::any_of(screen_savers, [&](const BusObject& screen_saver) {
           return bus->call(screen_saver, "Lock", "") && becomes_active(*bus, screen_saver);
         });
}

}  // namespace

Result<void> LoginService::restart(Duration delay, std::string_view reason) {
  const auto bus = MessageBus::of_computer();
  if (!bus) return tl::unexpected(bus.error());
  // Not everybody who may restart the computer may also say why.
  (void)bus->call(manager, "SetWallMessage", "sb", std::string(reason).c_str(), 1);
  const auto when = std::chrono::system_clock::now().time_since_epoch() + delay;
  const auto microseconds = std::chrono::duration_cast<std::chrono::microseconds>(when).count();
  const auto asked = bus->call(manager, "ScheduleShutdown", "st", "reboot", static_cast<std::uint64_t>(microseconds));
  if (!asked) return tl::unexpected(asked.error());
  return {};
}

Result<void> LoginService::lock() {
  const std::string session = session_to_lock(display_);
  if (is_sign_in_screen(session)) return {};  // it never says that it is locked, but nothing is open there
  if (lock_cinnamon()) return {};
  if (!session.empty() && lock_session(session)) return {};
  if (lock_by_screen_saver()) return {};
  return tl::unexpected(Failure::access_denied());
}

}  // namespace zelto::platform
