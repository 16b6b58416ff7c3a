#include "platform/linux/login_service.hpp"

#include <systemd/sd-login.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <thread>

#include "platform/console.hpp"
#include "platform/linux/login_session.hpp"
#include "platform/linux/message_bus.hpp"
#include "platform/linux/xscreensaver.hpp"

namespace zelto::platform {
namespace {

constexpr BusObject manager{"org.freedesktop.login1", "/org/freedesktop/login1", "org.freedesktop.login1.Manager"};

constexpr BusObject screen_saver_of_cinnamon{"org.cinnamon.ScreenSaver", "/org/cinnamon/ScreenSaver",
                                             "org.cinnamon.ScreenSaver"};

/// Each desktop has its own.
constexpr BusObject screen_savers[] = {
    {"org.freedesktop.ScreenSaver", "/org/freedesktop/ScreenSaver", "org.freedesktop.ScreenSaver"},
    {"org.gnome.ScreenSaver", "/org/gnome/ScreenSaver", "org.gnome.ScreenSaver"},
    {"org.mate.ScreenSaver", "/org/mate/ScreenSaver", "org.mate.ScreenSaver"},
    {"org.xfce.ScreenSaver", "/org/xfce/ScreenSaver", "org.xfce.ScreenSaver"},
    screen_saver_of_cinnamon,
};

/// Lock screens say that they are there before anybody sees them, and the desktop is still shown until then.
constexpr Duration time_to_show_lock = std::chrono::milliseconds(400);

/// Nobody tells of it in a way that all desktops share, so this looks from time to time.
bool comes_true(const std::function<bool()>& condition) {
  const Instant end = SteadyClock::now() + std::chrono::seconds(2);
  while (!condition()) {
    if (SteadyClock::now() >= end) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  }
  return true;
}

/// GNOME's sign-in screen doesn't tell the service which server a session has.
std::string session_to_lock(const std::string& display) {
  std::string session = login_session_of(display);
  return session.empty() ? session_by_terminal(display) : session;
}

/// With the rights of the system, this may serve the screen of anybody.
Result<MessageBus> desktop_of(const std::string& session) {
  uid_t person = ::geteuid();
  if (!session.empty()) sd_session_get_uid(session.c_str(), &person);
  return person == ::geteuid() ? MessageBus::of_desktop() : MessageBus::of_desktop_of(person);
}

/// Gives the object that tells whether the session is locked; empty when there is none.
std::string ask_login_service(const MessageBus& computer, const std::string& session) {
  if (session.empty() || !computer.call(manager, "LockSession", "s", session.c_str())) return {};
  const auto found = computer.call(manager, "GetSession", "s", session.c_str());
  const char* path = nullptr;
  return found && sd_bus_message_read(found->get(), "o", &path) >= 0 ? path : "";
}

/// Its screen saver is there only while it is needed, and wants a message to show.
void ask_cinnamon(const MessageBus& desktop) {
  constexpr BusObject names{"org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus"};
  if (!desktop.call(names, "GetNameOwner", "s", "org.Cinnamon")) return;
  (void)desktop.call(names, "StartServiceByName", "su", screen_saver_of_cinnamon.service, 0);
  comes_true([&] { return desktop.call(screen_saver_of_cinnamon, "Lock", "s", "").has_value(); });
}

bool is_active(const MessageBus& desktop, const BusObject& screen_saver) {
  const auto reply = desktop.call(screen_saver, "GetActive", "");
  int active = 0;
  return reply && sd_bus_message_read(reply->get(), "b", &active) >= 0 && active != 0;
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
  const auto computer = MessageBus::of_computer(), desktop = desktop_of(session);
  const auto is_in_front = [&] { return !session.empty() && sd_session_is_active(session.c_str()) > 0; };
  const bool was_in_front = is_in_front();

  std::string path;
  std::shared_ptr<X11Connection> x;
  // Nobody tells which program locks this desktop. Most take the wish of the login service.
  const auto ask = [&] {
    if (computer) path = ask_login_service(*computer, session);
    if (desktop) {
      ask_cinnamon(*desktop);
      for (const BusObject& screen_saver : screen_savers) desktop->tell(screen_saver, "Lock");
    }
    x = X11Connection::open(display_).value_or(nullptr);  // after the others: a server may hang
    if (x && !ask_xscreensaver(*x)) x = nullptr;
  };
  const auto is_locked = [&] {
    const BusObject object{manager.service, path.c_str(), "org.freedesktop.login1.Session"};
    return (!path.empty() && computer->flag(object, "LockedHint").value_or(false)) ||
           (desktop && std::ranges::any_of(screen_savers, [&](const auto& one) { return is_active(*desktop, one); })) ||
           (x && is_locked_by_xscreensaver(*x)) ||
           (was_in_front && !is_in_front());  // that of LightDM brings the sign-in screen to the front
  };
  // A desktop that has just begun may start its screen saver a moment later.
  for (int i = 0; i < 2; ++i) {
    ask();
    if (!comes_true(is_locked)) continue;
    std::this_thread::sleep_for(time_to_show_lock);
    return {};
  }
  return tl::unexpected(Failure::access_denied());
}

}  // namespace zelto::platform
