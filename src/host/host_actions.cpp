#include "host/host_actions.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <utility>

#include "base/text.hpp"
#include "host/signin_screen.hpp"
#include "host/wake_on_lan.hpp"
#include "platform/message.hpp"
#include "session/requests/meeting_room.hpp"
#include "wire/control_words.hpp"

namespace zelto::host {
namespace {

/// The text came from the other computer, and a terminal may obey what it cannot print.
std::string printable(std::string_view text) {
  std::string repaired, clean;
  append_repaired(repaired, text);
  for (std::string_view rest = repaired; !rest.empty();) {
    const char32_t character = take_character(rest);
    append_character(clean, is_control(character) ? U'?' : character);
  }
  return clean;
}

void restart(platform::Seat& seat) {
  constexpr auto notice = std::chrono::seconds(5);
  const auto asked = seat.computer().restart(notice, "Zelto Remote: restart requested by your technician");
  require(asked.has_value(), "Windows did not allow the restart");
}

}  // namespace

std::vector<std::string> known_host_actions() {
  return {"sas",     "restart", "sound",   "wol",  "quality", "voice",
          "privacy", "block",   "pointer", "lock", "lockend", "meet"};
}

bool is_proper_host_action(std::string_view action) {
  constexpr std::string_view with_argument[] = {"wol",     "sound",   "voice", "quality",
                                                "pointer", "privacy", "block", "lockend"};
  if (action.size() > wire::longest_action || !is_valid_utf8(action)) return false;
  const std::size_t colon = action.find(':');
  const std::string_view word = action.substr(0, colon);
  if (word == "meet") return colon != action.npos && session::is_meeting_room_code(action.substr(colon + 1));
  return colon == action.npos || std::ranges::find(with_argument, word) != std::end(with_argument);
}

std::vector<std::string> supported_host_actions() {
  std::vector<std::string> words = known_host_actions();
  if (!signin_screen_access_enabled()) words.erase(words.begin());
  return words;
}

HostControl::HostControl(std::shared_ptr<HostSwitches> switches) {
  switches->begin_control();
  HostSwitches* const object = switches.get();
  switches_ = {object, [switches = std::move(switches)](HostSwitches*) { switches->end_control(); }};
}

void HostControl::run_host_action(const std::string& action, Report report) const {
  const std::size_t colon = std::min(action.find(':'), action.size());
  const std::string word = action.substr(0, colon);
  const bool on = action.substr(colon) != ":off";
  if (word == "wol" && colon < action.size()) {
    const auto wake = [address = action.substr(colon + 1)](auto&) { send_wake_on_lan(address); };
    switches_->run_beside(action, wake, std::move(report));
  } else if (word == "lock") {
    switches_->run_beside(word, lock_workstation, std::move(report));
  } else if (word == "privacy") {
    switches_->turn(HostSwitches::Kind::privacy, on, std::move(report));
  } else if (word == "block") {
    switches_->turn(HostSwitches::Kind::block, on, std::move(report));
  } else if (word == "lockend") {
    switches_->lock_when_sessions_end(on);
    report({});
  } else if (action == "restart") {
    switches_->run_beside(action, restart, std::move(report));
  } else if (action == "sas") {
    switches_->run_beside(action, [](auto&) { request_ctrl_alt_del(); }, std::move(report));
  } else {
    report(tl::unexpected(EngineError("This action is not available on the remote computer")));
  }
}

void HostControl::run_host_action(const std::string& action) const {
  run_host_action(action, [action](const HostActionResult& result) {
    if (result) return;
    platform::write_message(stderr, fmt::format("host action {}: {}", printable(action), result.error().what()));
  });
}

}  // namespace zelto::host
