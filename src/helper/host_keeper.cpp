#include "helper/host_keeper.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <limits>
#include <system_error>
#include <utility>

#include "base/error.hpp"
#include "platform/running_program.hpp"
#include "platform/signin_files.hpp"

namespace zelto::helper {
namespace {

using platform::append_signin_host_log;
using platform::Console;

constexpr std::chrono::seconds longest_pause{2};
constexpr std::chrono::seconds longest_farewell{5};

bool is_there(const std::filesystem::path& file) {
  std::error_code unreadable;
  return std::filesystem::is_regular_file(file, unreadable);
}

/// What a program needs to reach that screen. The service's own line to the system is not for it.
platform::Surroundings on_console(const Console& console) {
  const bool has_password = !console.authority.empty();
  return {.environment = {{"DISPLAY", console.display},
                          {"XAUTHORITY", has_password ? std::optional(console.authority.string()) : std::nullopt},
                          {"NOTIFY_SOCKET", std::nullopt}}};
}

}  // namespace

Duration HostKeeper::look() {
  keep(platform::present_console());
  const Instant now = SteadyClock::now();
  if (leaving_host_ && (leaving_host_->program.wait(Duration::zero()) || now - leaving_since_ > longest_farewell)) {
    see_off_host();
  }
  if (is_there(platform::signin_session_marker_path())) technician_seen_ = now;
  // What a technician hides from people must not be seen on the next screen, either.
  const bool is_urgent = technician_seen_ && now - *technician_seen_ < std::chrono::minutes(1);
  return is_urgent ? Duration(std::chrono::milliseconds(200)) : longest_pause;
}

void HostKeeper::keep(std::optional<Console> console) {
  const bool is_wanted = console && is_there(platform::signin_settings_path());
  std::string status =
      fmt::format("session {} user {} wanted {}", console ? console->number : std::numeric_limits<std::uint32_t>::max(),
                  console && console->has_user ? "present" : "none", is_wanted);
  if (status != last_status_) append_signin_host_log(status);
  last_status_ = std::move(status);

  // While a sign-in screen hands its server on, no session may be in front for a moment.
  if (console) {
    console_is_missing_since_.reset();
  } else if (!console_is_missing_since_) {
    console_is_missing_since_ = SteadyClock::now();
  }
  if (host_ && !console && SteadyClock::now() - *console_is_missing_since_ < longest_pause) return;
  if (host_ && is_wanted && serves(*console)) return;
  if (!is_wanted) return stop_host();
  dismiss_host(std::chrono::milliseconds(250));
  start_host(*std::move(console));
}

/// A sign-in screen hands its server on to the person, so only another server counts. One that is starting anew may
/// not answer yet. A host that fails at once is started again only after a while.
bool HostKeeper::serves(const Console& console) {
  const bool is_same = console.number == host_->console.number &&
                       (console.authority.empty() || console.authority == host_->console.authority);
  return is_same && (!host_->program.wait(Duration::zero()) || SteadyClock::now() - host_->since < longest_pause);
}

void HostKeeper::start_host(Console console) try {
  const std::filesystem::path program = platform::running_program();
  platform::release_pressed_keys(console);  // an earlier service may have been killed with its host
  platform::WatchedProgram host({program, "--signin-host"}, on_console(console));
  host_ = Host{std::move(host), std::move(console)};
  append_signin_host_log("host started on the sign-in screen");
} catch (const EngineError& failure) {
  append_signin_host_log(failure.what());
} catch (const platform::ProgramError&) {
  append_signin_host_log("Cannot start the sign-in screen host");
}

void HostKeeper::stop_host() {
  dismiss_host(longest_farewell);
  see_off_host();
}

/// Goes on when the host has not ended in this time.
void HostKeeper::dismiss_host(Duration patience) {
  if (!host_) return;
  see_off_host();
  leaving_host_ = std::exchange(host_, std::nullopt);
  leaving_since_ = SteadyClock::now();
  leaving_host_->program.ask_to_end();
  const bool has_ended = leaving_host_->program.wait(patience).has_value();
  std::error_code ignored;
  std::filesystem::remove(platform::signin_session_marker_path(), ignored);
  if (has_ended) see_off_host();
}

void HostKeeper::see_off_host() {
  if (!leaving_host_) return;
  const Duration passed = SteadyClock::now() - leaving_since_;
  leaving_host_->program.end(std::max<Duration>(longest_farewell - passed, Duration::zero()));
  const bool ended_in_order = leaving_host_->program.wait(Duration::zero()) == 0;
  if (!ended_in_order) platform::release_pressed_keys(leaving_host_->console);
  leaving_host_.reset();
  append_signin_host_log("host stopped");
}

}  // namespace zelto::helper
