/*
 * Drives engine processes through named commands and polls their status until a wanted phase
 * appears, so tests can start from a signed-in, registered computer or an agreed session. A shell
 * script named `xdg-open` stands in for the browser and hands the address to a Node script.
 * Construction signs in, registers the device and then waits for the remote side; the number
 * gained on the way is what a viewer later uses to request a session.
 */
#include "support/signed_in_computer.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <fstream>
#include <thread>

#include "base/error.hpp"

namespace zelto::test {
namespace {

using namespace std::chrono_literals;

/// Waits until the answer's phase is one of the wanted.
json::Value wait_for(EngineProcess& computer, std::string_view command, std::initializer_list<std::string_view> phases,
                     Duration patience) {
  const Instant end = SteadyClock::now() + patience;
  while (true) {
    // Asking comes before the deadline check, so even zero patience gets one call, and a wanted
    // phase that arrives late still counts.
    json::Value answer = computer.call(command);
    if (std::ranges::find(phases, answer["phase"].text()) != phases.end()) return answer;
    require(SteadyClock::now() < end, fmt::format("{} stays {} instead of {}: {}", command, *answer["phase"].text(),
                                                  fmt::join(phases, " or "), json::write(answer["message"]).view()));
    std::this_thread::sleep_for(10ms);
  }
}

/// Where the computer's engine looks for its browser.
const std::filesystem::path& with_browser(const std::filesystem::path& home) {
  // Runs while the base class's argument is evaluated, so the script exists before the
  // `EngineProcess` constructor begins.
  add_browser(home / "programs");
  return home;
}

}  // namespace

void add_browser(const std::filesystem::path& programs, std::string_view email) {
  std::filesystem::create_directories(programs);
  const std::string hint = email.empty() ? "" : fmt::format("&login_hint={}", email);
  std::ofstream(programs / "xdg-open") << "#!/bin/sh\nexec node --use-openssl-ca '" ZELTO_TEST_SERVICES
                                          "/browser.mjs' \"$1"
                                       << hint << "\"\n";
  std::filesystem::permissions(programs / "xdg-open", std::filesystem::perms::owner_all);
}

SignedInComputer::SignedInComputer(const std::filesystem::path& home, std::string_view name, std::string_view email,
                                   const std::string& display, Duration patience)
    : EngineProcess(with_browser(home), display), patience_(patience) {
  // The script was added without an email, so the account is chosen by this `login_hint` alone.
  call("account_sign_in", json::object({{"open_browser", true}, {"login_hint", email}}));
  wait_for(*this, "account_status", {"authenticated"}, patience_);
  number_ = json::from_value<std::uint64_t>(call("register_personal_device", json::object({{"name", name}})));
  call("remote_register");
  // Viewers who wait for a computer that is back are let in at once.
  wait_for(*this, "remote_status", {"ready", "active"}, patience_);
}

json::Value SignedInComputer::reach(std::string_view phase) {
  return wait_for(*this, "remote_status", {phase}, patience_);
}

Instant agree_to_request(SignedInComputer& host) {
  const json::Value request = host.reach("incoming");
  // Taken before the decision is sent, so time measured from here includes the `remote_decide`
  // call.
  const Instant agreed = SteadyClock::now();
  host.call("remote_decide", json::object({{"decision", json::object({{"session", request["session"]},
                                                                      {"accept", true},
                                                                      {"source", "dxgi:0:0:screen"},
                                                                      {"confirm", true},
                                                                      {"control", true},
                                                                      {"clipboard", true},
                                                                      {"files", true},
                                                                      {"recording", true}})}}));
  return agreed;
}

AgreedSession agree_to_session(SignedInComputer& viewer, SignedInComputer& host) {
  // The request must go out first, because `agree_to_request` blocks until the host's phase is
  // "incoming".
  std::string id(viewer.call("remote_request", json::object({{"host", host.number()}})).text().value());
  return {std::move(id), agree_to_request(host)};
}

}  // namespace zelto::test
