// What those who look after a computer send it, seen from their side.

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <chrono>
#include <optional>
#include <thread>

#include "platform/scripted/virtual_server.hpp"
#include "support/eventually.hpp"
#include "support/local_services.hpp"
#include "support/signed_in_computer.hpp"
#include "support/test_home.hpp"

namespace zelto::test {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

/// A computer that lets others in while nobody sits there.
class Maintenance : public TestHome {
protected:
  Maintenance() { start(); }

  void start() {
    host_.emplace(home_ / "host", "Workshop", "pia@example.com", screen_.display());
    EXPECT_TRUE(eventually([&] { return *host_->status()["unattended_enabled"].boolean(); }));
  }

  json::Value sign(std::string_view script) {
    return services_.control("maintenance_command", json::object({{"host", host_->number()}, {"script", script}}));
  }
  void send(const json::Value& command) {
    const auto message = json::object({{"type", "agent"}, {"command", command}});
    services_.control("say", json::object({{"host", host_->number()}, {"message", message}}));
  }

  /// Waits until commands.log says this of the command.
  void expect(const json::Value& command, std::string_view event) const {
    const auto file = home_ / "host" / "data" / "Zelto-Remote-Vara-QA" / "commands.log";
    const auto is_said = [&] {
      std::ifstream log(file);
      for (std::string line; std::getline(log, line);) {
        if (line.find(*command["id"].text()) != line.npos && line.find(event) != line.npos) return true;
      }
      return false;
    };
    EXPECT_TRUE(eventually(is_said)) << event << "\n" << content(file);
  }

  /// Waits until the service gets a result, and gives it.
  json::Value next_result() {
    json::Value result;
    eventually(
        [&] {
          const json::Value messages = services_.control("connection_messages");
          for (const json::Value& message : *messages.array()) {
            if (!message["result"].is_null()) result = message["result"];
          }
          return !result.is_null();
        },
        60s);
    return result;
  }

  LocalServices services_;
  platform::VirtualServer screen_;
  std::optional<SignedInComputer> host_;
};

TEST_F(Maintenance, runs_a_signed_command_once_whatever_happens) {
  const json::Value command = sign("echo one >>\"$HOME/runs\"");
  send(command);
  expect(command, "finished exit=0");
  send(command);
  expect(command, "refused: command id or nonce was already used");

  const std::pair<const char*, json::Value> other_lines[] = {
      {"id", Uuid::random()}, {"shell", "bash"}, {"script", "echo none >>\"$HOME/runs\""}, {"timeout_seconds", 61}};
  for (const auto& [line, value] : other_lines) {
    json::Value altered = sign("echo none >>\"$HOME/runs\"; true");
    altered.object()->insert_or_assign(SecretText(line), value);
    send(altered);
    expect(altered, "refused: signature does not verify");
  }

  const json::Value interrupted = sign("echo two >>\"$HOME/runs\"; sleep 1; echo three >>\"$HOME/runs\"");
  send(interrupted);
  const auto runs = [&] { return content(home_ / "host" / "runs"); };
  EXPECT_TRUE(eventually([&] { return runs() == "one\ntwo\n"; }));
  host_.reset();
  start();
  send(interrupted);
  expect(interrupted, "refused: command id or nonce was already used");
  EXPECT_TRUE(eventually([&] { return runs() == "one\ntwo\nthree\n"; })) << "a script outlives the application";
}

TEST_F(Maintenance, results_arrive_after_an_outage_and_however_long_they_are) {
  const json::Value command = sign("until [ -e \"$HOME/go\" ]; do sleep 0.01; done; echo done");
  send(command);
  expect(command, "accepted");
  services_.control("connection_open", json::object({{"open", false}}));
  services_.control("cut", json::object({{"host", host_->number()}}));
  std::ofstream(home_ / "host" / "go");
  expect(command, "finished exit=0");
  services_.control("connection_open", json::object({{"open", true}}));
  EXPECT_EQ(next_result(), json::object({{"id", command["id"]}, {"exit_code", 0}, {"output", "done\n"}}));

  services_.control("ends");
  const json::Value talkative = sign("head -c 1000000 /dev/zero");
  send(talkative);
  const json::Value result = next_result();
  EXPECT_EQ(result["id"], talkative["id"]);
  EXPECT_TRUE(result["output"].text()->ends_with("\n[output shortened]"));
  host_->reach("ready");
  EXPECT_TRUE(services_.control("ends").array()->empty());
}

}  // namespace
}  // namespace zelto::test
