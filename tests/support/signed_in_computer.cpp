#include "support/signed_in_computer.hpp"

#include <fmt/format.h>

#include <chrono>
#include <fstream>
#include <thread>

#include "base/error.hpp"

namespace zelto::test {
namespace {

using namespace std::chrono_literals;

/// Waits until the answer's phase is the wanted one.
json::Value wait_for(EngineProcess& computer, std::string_view command, std::string_view phase, Duration patience) {
  const Instant end = SteadyClock::now() + patience;
  while (true) {
    json::Value answer = computer.call(command);
    if (answer["phase"].text() == phase) return answer;
    require(SteadyClock::now() < end, fmt::format("{} stays {} instead of {}: {}", command, *answer["phase"].text(),
                                                  phase, json::write(answer["message"]).view()));
    std::this_thread::sleep_for(10ms);
  }
}

/// The browser of a person who agrees to everything.
const std::filesystem::path& with_browser(const std::filesystem::path& home) {
  const auto programs = home / "programs";
  std::filesystem::create_directories(programs);
  std::ofstream(programs / "xdg-open") << "#!/bin/sh\nexec node --use-openssl-ca '" ZELTO_TEST_SERVICES
                                          "/browser.mjs' \"$1\"\n";
  std::filesystem::permissions(programs / "xdg-open", std::filesystem::perms::owner_all);
  return home;
}

}  // namespace

SignedInComputer::SignedInComputer(const std::filesystem::path& home, std::string_view name, std::string_view email,
                                   const std::string& display, Duration patience)
    : EngineProcess(with_browser(home), display), patience_(patience) {
  call("account_sign_in", json::object({{"open_browser", true}, {"login_hint", email}}));
  wait_for(*this, "account_status", "authenticated", patience_);
  number_ = json::from_value<std::uint64_t>(call("register_personal_device", json::object({{"name", name}})));
  call("remote_register");
  reach("ready");
}

json::Value SignedInComputer::reach(std::string_view phase) {
  return wait_for(*this, "remote_status", phase, patience_);
}

}  // namespace zelto::test
