#include "helper/host_keeper.hpp"

#include <fmt/format.h>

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

bool access_is_turned_on() {
  std::error_code unreadable;
  return std::filesystem::is_regular_file(platform::signin_settings_path(), unreadable);
}

/// What a program needs to reach that screen. The service's own line to the system is not for it.
platform::Surroundings on_console(const Console& console) {
  const bool has_password = !console.authority.empty();
  return {.environment = {{"DISPLAY", console.display},
                          {"XAUTHORITY", has_password ? std::optional(console.authority.string()) : std::nullopt},
                          {"NOTIFY_SOCKET", std::nullopt}}};
}

}  // namespace

void HostKeeper::look() {
  auto console = platform::present_console();
  const bool is_wanted = console && access_is_turned_on();
  std::string status =
      fmt::format("session {} user {} wanted {}", console ? console->number : std::numeric_limits<std::uint32_t>::max(),
                  console && console->has_user ? "present" : "none", is_wanted);
  if (status != last_status_) append_signin_host_log(status);
  last_status_ = std::move(status);

  // While a sign-in screen hands its server on, no session may be in front for a moment.
  const bool was_missing = std::exchange(console_was_missing_, !console);
  if (host_ && !console && !was_missing) return;
  if (host_ && is_wanted && serves(*console)) return;
  stop_host();
  if (is_wanted) start_host(*std::move(console));
}

/// A sign-in screen hands its server on to the person, so only another server counts. One that is starting anew may
/// not answer yet.
bool HostKeeper::serves(const Console& console) {
  const bool is_same = console.number == host_->console.number &&
                       (console.authority.empty() || console.authority == host_->console.authority);
  return is_same && !host_->program.wait(Duration::zero());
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
  if (!host_) return;
  host_->program.end(std::chrono::seconds(5));
  const bool ended_in_order = host_->program.wait(Duration::zero()) == 0;
  if (!ended_in_order) platform::release_pressed_keys(host_->console);
  host_.reset();
  std::error_code ignored;
  std::filesystem::remove(platform::signin_session_marker_path(), ignored);
  append_signin_host_log("host stopped");
}

}  // namespace zelto::helper
