#include "upkeep/agent_commands.hpp"

#include <gmock/gmock.h>

#include <chrono>
#include <functional>
#include <thread>

#include "async/runtime.hpp"
#include "base/deployment.hpp"
#include "base/encoding.hpp"
#include "platform/folders.hpp"
#include "session/engine_core.hpp"
#include "support/eventually.hpp"
#include "support/full_disk.hpp"
#include "support/processes.hpp"
#include "support/test_home.hpp"
#include "upkeep/agent_script.hpp"

namespace zelto::upkeep {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;
using testing::UnorderedElementsAre;

const SigningKey& signing_key() {
  static const SigningKey key(Seed(sha256(as_bytes("Zelto Remote local agent"))));
  return key;
}

const session::CommandedComputer computer{Uuid::random(), 200'000'001, true};

/// A sound command from `now` on, unless something is altered before or after it is signed.
wire::AgentCommand make_command(std::string script, std::uint64_t now = unix_seconds(),
                                const std::function<void(wire::AgentCommand&)>& before = {}) {
  wire::AgentCommand command{Uuid::random(), "sh", std::move(script), 60, wire::CommandSignature()};
  *command.signed_by = {.key_id = deployment().agent_key_id,
                        .device = computer.device,
                        .connection_id = computer.connection_id,
                        .issued_at = now,
                        .expires_at = now + 600,
                        .nonce = to_hex(random_array<32>())};
  if (before) before(command);
  command.signed_by->signature = to_hex(signing_key().sign(as_bytes(canonical_agent_command(command))));
  return command;
}

TEST(AgentCommandCheck, each_line_counts) {
  constexpr std::uint64_t now = 1'800'000'000;
  using Alter = std::function<void(wire::AgentCommand&)>;
  const struct {
    const char* reason;
    Alter before;  // it is signed
    Alter after;
  } cases[] = {
      {"", {}, {}},
      {"", [](auto& c) { c.signed_by->issued_at = now + 300; }, {}},
      {"", [](auto& c) { c.signed_by->expires_at = now + 1; }, {}},
      {"signature is malformed", {}, [](auto& c) { c.signed_by->signature[0] = 'A'; }},
      {"signature is malformed", {}, [](auto& c) { c.signed_by->nonce.pop_back(); }},
      {"signature is malformed", [](auto& c) { c.signed_by->connection_id = 99'999'999; }, {}},
      {"signature is malformed", [](auto& c) { c.signed_by->expires_at = c.signed_by->issued_at; }, {}},
      {"signing key is not pinned", [](auto& c) { c.signed_by->key_id = "0123456789abcdef"; }, {}},
      {"signature does not verify", {}, [](auto& c) { c.id = Uuid::random(); }},
      {"signature does not verify", {}, [](auto& c) { c.signed_by->device = Uuid::random(); }},
      {"signature does not verify", {}, [](auto& c) { ++c.signed_by->connection_id; }},
      {"signature does not verify", {}, [](auto& c) { c.shell = "bash"; }},
      {"signature does not verify", {}, [](auto& c) { ++c.timeout_seconds; }},
      {"signature does not verify", {}, [](auto& c) { c.script += "\n"; }},
      {"signature does not verify", {}, [](auto& c) { --c.signed_by->issued_at; }},
      {"signature does not verify", {}, [](auto& c) { ++c.signed_by->expires_at; }},
      {"signature does not verify", {}, [](auto& c) { c.signed_by->nonce = std::string(64, '0'); }},
      {"command is for another computer", [](auto& c) { c.signed_by->device = Uuid::random(); }, {}},
      {"command is for another computer", [](auto& c) { ++c.signed_by->connection_id; }, {}},
      {"command is not valid yet", [](auto& c) { c.signed_by->issued_at = now + 301; }, {}},
      {"command expired",
       [](auto& c) {
         c.signed_by->issued_at = now - 1;
         c.signed_by->expires_at = now;
       },
       {}},
      {"shell is not this platform's shell", [](auto& c) { c.shell = "powershell"; }, {}},
  };
  const AgentSigner signer{deployment().agent_key_id, deployment().agent_key};
  for (const auto& [reason, before, after] : cases) {
    wire::AgentCommand command = make_command("true", now, before);
    if (after) after(command);
    EXPECT_EQ(agent_command_refusal(command, signer, computer, now, {}).value_or(""), reason)
        << json::write(command).view();
  }
  const wire::AgentCommand command = make_command("true", now);
  for (const std::string& used : {command.id.text(), command.signed_by->nonce}) {
    EXPECT_EQ(agent_command_refusal(command, signer, computer, now, {{used, now}}),
              "command id or nonce was already used");
  }
}

TEST(AgentOutput, fits_into_a_message) {
  const std::string shortened = "\n[output shortened]";
  const std::string stopped = "\n[stopped: time limit reached]";
  const struct {
    std::string output;
    bool was_stopped;
    std::string text;
  } cases[] = {
      {"", false, ""},
      {"a\xff", true, "a\xef\xbf\xbd" + stopped},
      {std::string(16'320, 'x'), false, std::string(16'320, 'x')},
      {std::string(16'319, 'x') + "ä", false, std::string(16'319, 'x') + shortened},
      {std::string(16'384, 'x'), true, std::string(16'320, 'x') + shortened},
      {std::string(16'384, '\0'), false, std::string(6'666, '\0') + shortened},
  };
  for (const auto& [output, was_stopped, text] : cases) {
    const std::string found = agent_output_text(output, was_stopped);
    EXPECT_TRUE(found == text) << output.size() << " became " << found.size();
  }
}

class Agent : public test::TestHome {
protected:
  Agent() { (*core_.shared->try_lock())->status.phase = session::Phase::ready; }

  void accept(const wire::AgentCommand& command, bool unattended_access = true) {
    session::CommandedComputer to = computer;
    to.unattended_access = unattended_access;
    agent_->accept_agent_command(command, to);
  }

  std::string log() const { return content(identity_folder_ / "commands.log"); }

  void wait_for(std::string_view event) const {
    EXPECT_TRUE(test::eventually([&] { return log().find(event) != std::string::npos; })) << event << "\n" << log();
  }

  /// What the service is told next.
  session::command::AgentReport next_report() {
    if (!reports_) reports_ = runtime_.spawn(agent_->report(core_, queue_.sender));
    async::Task<session::command::AgentReport> next = runtime_.spawn(take_report(queue_.receiver));
    while (true) {
      if (auto outcome = next.try_take()) return std::move(*outcome).value();
      core_.account->clock.skip(1s);
      std::this_thread::sleep_for(1ms);
    }
  }

  static async::Awaitable<session::command::AgentReport> take_report(
      async::QueueReceiver<session::RegistrationCommand>& queue) {
    auto command = co_await queue.receive();
    co_return std::get<session::command::AgentReport>(std::move(command.value()));
  }

  const std::filesystem::path identity_folder_ = *platform::identity_folder();
  std::shared_ptr<AgentCommands> agent_ = std::make_shared<AgentCommands>();
  session::EngineCore core_ = session::new_engine_core((home_ / "data").string());
  async::QueueEnds<session::RegistrationCommand> queue_ = async::make_queue<session::RegistrationCommand>(2);
  async::Runtime runtime_{{"test", 2}};
  async::Task<> reports_;
};

TEST_F(Agent, runs_a_command_once_also_after_a_restart) {
  const wire::AgentCommand command =
      make_command("echo x >>\"$XDG_DATA_HOME/runs\"; echo done; echo \"$PWD\" >&2; exit 7");
  accept(command);
  wait_for("finished exit=7");
  accept(command);
  agent_ = std::make_shared<AgentCommands>();
  accept(command);
  EXPECT_EQ(content(home_ / "runs"), "x\n");
  const std::string line =
      fmt::format(" id={} key={} refused: command id or nonce was already used exit=- sha256={}\n", command.id.text(),
                  deployment().agent_key_id, to_hex(sha256(as_bytes(command.script))));
  const std::size_t first = log().find(line);
  ASSERT_NE(first, std::string::npos) << log();
  EXPECT_NE(log().find(line, first + 1), std::string::npos) << log();
}

TEST_F(Agent, accepts_a_command_once_also_when_two_applications_get_it) {
  for (int round = 0; round < 20; ++round) {
    const wire::AgentCommand command = make_command("true");
    test::run_processes(4, [&](int) { return accept(command, false), 0; });
    const std::string passed =
        fmt::format(" id={} key={} refused: unattended access", command.id.text(), deployment().agent_key_id);
    const std::size_t first = log().find(passed);
    ASSERT_NE(first, std::string::npos) << log();
    ASSERT_EQ(log().find(passed, first + 1), std::string::npos) << log();
  }
}

TEST_F(Agent, runs_no_command_that_it_could_forget) {
  const wire::AgentCommand command = make_command("true");
  {
    const test::FullDisk full;
    accept(command);
  }
  const wire::AgentResult refusal{command.id, -4, "Refused: used commands cannot be recorded."};
  EXPECT_EQ(next_report().result.get(), refusal);
}

TEST_F(Agent, refuses_what_it_may_not_run_and_tells_why) {
  wire::AgentCommand unsigned_command = make_command("true");
  unsigned_command.signed_by.reset();
  accept(unsigned_command);
  const auto report = next_report();
  EXPECT_EQ(report.result.get(), (wire::AgentResult{unsigned_command.id, -4, "Refused: commands must be signed."}));
  const wire::AgentCommand command = make_command("true");
  accept(command, false);
  accept(command);
  const std::string off = "unattended access is turned off on this computer";
  EXPECT_THAT(log(), HasSubstr("key=unsigned refused: commands must be signed exit=-"));
  EXPECT_THAT(log(), HasSubstr(fmt::format("refused: {} exit=-", off)));
  EXPECT_THAT(log(), HasSubstr("refused: command id or nonce was already used"));
  wire::AgentCommand forged = make_command("true");
  forged.signed_by->key_id = "a key\n1 id=" + std::string(100, 'x');
  accept(forged);
  EXPECT_THAT(log(), HasSubstr(" key=a?key?1?id=" + std::string(53, 'x') + " refused: signature is malformed"));
}

TEST_F(Agent, runs_one_command_at_a_time) {
  accept(make_command("until [ -e \"$XDG_DATA_HOME/go\" ]; do sleep 0.01; done"));
  const wire::AgentCommand second = make_command("true");
  accept(second);
  EXPECT_THAT(log(), HasSubstr(second.id.text() + " key=" + deployment().agent_key_id +
                               " refused: another command is running exit=-"));
  EXPECT_EQ(next_report().result.get(), std::nullopt);
  std::ofstream(home_ / "go");
  wait_for("finished exit=0");
}

TEST_F(Agent, a_result_waits_until_it_has_arrived) {
  const wire::AgentCommand command = make_command("echo ä; echo b >&2");
  accept(command);
  wait_for("finished");
  const wire::AgentResult expected{command.id, 0, "ä\nb\n"};
  auto first = next_report();
  EXPECT_EQ(first.result.get(), expected);
  EXPECT_THAT(first.inventory.value(),
              testing::MatchesRegex(R"(\{"always_on":false,"app_version":"2\.2\.9","cpu":.*\})"));
  first = {};  // the line broke
  auto second = next_report();
  EXPECT_EQ(second.result.get(), expected);
  EXPECT_FALSE(second.inventory);
  second.result.mark_arrived();
  second = {};
  EXPECT_EQ(next_report().result.get(), std::nullopt);
}

TEST_F(Agent, tells_the_true_result_also_of_a_command_that_comes_again) {
  const wire::AgentCommand command = make_command("until [ -e \"$XDG_DATA_HOME/go\" ]; do sleep 0.01; done; echo done");
  accept(command);
  accept(command);
  EXPECT_EQ(next_report().result.get(), std::nullopt);
  std::ofstream(home_ / "go");
  wait_for("finished");
  accept(command);
  const auto report = next_report();
  EXPECT_EQ(report.result.get(), (wire::AgentResult{command.id, 0, "done\n"}));
  accept(command);
  EXPECT_EQ(next_report().result.get(), std::nullopt);
}

TEST_F(Agent, tells_how_a_script_ended) {
  const struct {
    std::string script;
    std::chrono::seconds limit;
    std::int32_t exit_code;
    std::string output;
  } cases[] = {
      {"printf a; sleep 60", 1s, -2, "a\n[stopped: time limit reached]"},
      {"true", 0s, -2, "\n[stopped: time limit reached]"},
      {std::string("echo a\0; echo b", 15), 5s, -1, "The command could not be started"},
      {"kill -9 $$", 5s, 137, ""},
      // All users can read the first, and other users' programs may get the second.
      {"tr '\\0' ' ' </proc/$$/cmdline; env | grep password; ls", 5s, 0,
       "/bin/sh -c eval \"unset ZELTO_SCRIPT; $ZELTO_SCRIPT\" out.txt\n"},
      {"rm -r \"$PWD\"", 5s, 0, ""},
  };
  for (const auto& [script, limit, exit_code, output] : cases) {
    const ScriptRun run = run_agent_script(script, limit);
    EXPECT_EQ(run.exit_code, exit_code) << script;
    EXPECT_EQ(run.output, output) << script;
  }
  ::setenv("TMPDIR", (home_ / "nowhere").c_str(), 1);
  EXPECT_EQ(run_agent_script("true", 5s).output, "Cannot prepare the command");
  ::unsetenv("TMPDIR");
}

TEST_F(Agent, remembers_commands_for_thirty_days) {
  const std::filesystem::path file = identity_folder_ / "agent-seen.txt";
  std::filesystem::create_directories(identity_folder_);
  std::ofstream(file) << "1800000000 a\n+5 b  c\r\nx 1\n 7 d\n9\n-3 e\n+ f\n4 \n18446744073709551616 g\n6 \xff\n1 b  c";
  SeenAgentCommands seen = agent_seen_set_parse(file);
  EXPECT_THAT(seen, UnorderedElementsAre(Pair("a", 1'800'000'000), Pair("b  c", 1), Pair("", 4)));

  constexpr std::uint64_t month = 2'592'000;
  seen = {{"old", 1000}, {"young", 1001}, {"future", month * 9}};
  agent_seen_set_insert(seen, "id", "nonce", 1000 + month, 5);
  agent_seen_set_insert(seen, "id2", "nonce2", 1000 + month, month * 2);
  agent_seen_set_write(seen, file);
  EXPECT_EQ(agent_seen_set_parse(file), seen);
  EXPECT_THAT(seen,
              UnorderedElementsAre(Pair("young", 1001), Pair("future", month * 9), Pair("id", 1000 + month),
                                   Pair("nonce", 1000 + month), Pair("id2", month * 2), Pair("nonce2", month * 2)));
}

TEST_F(Agent, begins_a_new_log_when_the_old_one_is_full) {
  std::filesystem::create_directories(identity_folder_);
  wire::AgentCommand command = make_command("true");
  command.signed_by.reset();
  for (int round = 0; round < 50; ++round) {
    std::ofstream(identity_folder_ / "commands.log") << std::string(1'048'576, 'x');
    test::run_processes(4, [&](int) { return accept(command), 0; });
    ASSERT_EQ(std::filesystem::file_size(identity_folder_ / "commands.log.1"), 1'048'576u);
    ASSERT_EQ(std::ranges::count(log(), '\n'), 4);
  }
}

}  // namespace
}  // namespace zelto::upkeep
