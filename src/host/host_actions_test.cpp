#include "host/host_actions.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>
#include <random>

#include "async/blocking.hpp"
#include "async/runtime.hpp"
#include "platform/scripted/scripted_seat.hpp"
#include "support/no_threads.hpp"

namespace zelto::host {
namespace {

using namespace std::chrono_literals;
using platform::Failure;
using platform::ScriptedSeat;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr const char* covered = "cover with Zelto Remote · A technician is working on this computer on";
constexpr const char* uncovered = "cover with Zelto Remote · A technician is working on this computer off";

class HostActionsTest : public testing::Test {
protected:
  /// How an action went: "done", or the sentence of its failure.
  static std::string run(const HostControl& control, const std::string& action) {
    std::promise<std::string> told;
    control.run_host_action(
        action, [&](const HostActionResult& result) { told.set_value(result ? "done" : result.error().what()); });
    return told.get_future().get();
  }

  /// What was done to the computer until everything is undone.
  std::vector<std::string> log_of_the_end() {
    EXPECT_TRUE(runtime.spawn(unfinished.done_within(10s)).wait().value());
    return seat->take_log();
  }

  const async::Runtime runtime{{"test"}};
  const async::Unfinished unfinished;
  const std::shared_ptr<ScriptedSeat> seat = std::make_shared<ScriptedSeat>();
  const HostActions actions{seat, unfinished};
};

TEST_F(HostActionsTest, do_what_their_words_say) {
  constexpr const char* unknown = "This action is not available on the remote computer";
  const struct {
    const char* action;
    std::vector<std::string> log;
    const char* result = "done";
  } cases[] = {
      {"lock", {"lock"}},
      {"lock:off", {"lock"}},
      {"block", {"block on"}},
      {"block:on", {}},
      {"block:OFF", {}},
      {"block:off", {"block off"}},
      {"block:", {"block on"}},
      {"privacy", {covered}},
      {"privacy:off", {uncovered}},
      {"privacy:off", {}},
      {"lockend", {}},
      {"lockend:off", {}},
      {"restart", {"restart in 5 s: Zelto Remote: restart requested by your technician"}},
      {"restart:now", {}, unknown},
      {"wol", {}, unknown},
      {"wol:00-11-22", {}, "Invalid network address"},
      {"sas:", {}, unknown},
      {"", {}, unknown},
  };
  const HostControl control = actions.begin_control();
  for (const auto& [action, log, result] : cases) {
    SCOPED_TRACE(action);
    EXPECT_EQ(run(control, action), result);
    EXPECT_EQ(seat->take_log(), log);
  }
}

TEST_F(HostActionsTest, tell_of_a_refusal) {
  seat->with_script([](ScriptedSeat::Script& script) {
    script.protection_failure = Failure::not_found();
    script.computer_failure = Failure::access_denied();
  });
  std::optional<HostControl> control = actions.begin_control();
  const std::pair<const char*, const char*> cases[] = {
      {"privacy", "The protection did not start"},
      {"block", "The protection did not start"},
      {"restart", "Windows did not allow the restart"},
      {"lock", "Windows did not lock the computer"},
  };
  for (const auto& [action, sentence] : cases) EXPECT_EQ(run(*control, action), sentence) << action;

  testing::internal::CaptureStderr();
  control->run_host_action("lock\x1b[2J");
  control->run_host_action("lock:\x1b[2J");
  control.reset();
  log_of_the_end();
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "host action lock?[2J: This action is not available on the remote computer\n"
            "host action lock:?[2J: Windows did not lock the computer\n");
}

TEST_F(HostActionsTest, tell_of_a_failure_of_the_program_itself) {
  std::promise<std::string> told;
  std::make_shared<HostSwitches>(seat, unfinished)
      ->run_beside(
          "fail", [](auto&) { throw std::runtime_error("Too many open files"); },
          [&](const HostActionResult& result) { told.set_value(result ? "done" : result.error().what()); });
  EXPECT_EQ(told.get_future().get(), "Too many open files");
}

TEST_F(HostActionsTest, are_done_also_without_a_thread) {
  std::optional<HostControl> control = actions.begin_control();
  {
    const test::NoThreads none;
    ASSERT_THROW(std::thread([] {}).join(), std::system_error);
    EXPECT_EQ(run(*control, "lock"), "done");
    EXPECT_EQ(run(*control, "privacy"), "The protection did not start");
  }
  EXPECT_EQ(run(*control, "privacy"), "done");
  EXPECT_EQ(run(*control, "lock"), "done");
  EXPECT_EQ(run(*control, "lockend"), "done");
  EXPECT_THAT(seat->take_log(), ElementsAre("lock", covered, "lock"));
  control.reset();
  EXPECT_THAT(log_of_the_end(), ElementsAre("lock", uncovered));
}

TEST_F(HostActionsTest, are_undone_when_a_job_with_the_last_control_finds_no_thread) {
  auto control = std::make_shared<HostControl>(actions.begin_control());
  control->run_host_action("lockend");
  {
    const test::NoThreads none;
    async::run_blocking([control = std::move(control)] {});
  }
  EXPECT_THAT(log_of_the_end(), ElementsAre("lock"));
}

TEST_F(HostActionsTest, are_done_once_for_all_who_ask_meanwhile) {
  const auto switches = std::make_shared<HostSwitches>(seat, unfinished);
  std::promise<void> may_end;
  std::atomic<int> times = 0, reports = 0;
  for (int i = 0; i < 1000; ++i) {
    switches->run_beside("lock", [&](auto&) { ++times, may_end.get_future().wait(); }, [&](const auto&) { ++reports; });
  }
  may_end.set_value();
  log_of_the_end();
  EXPECT_EQ(times, 1);
  EXPECT_EQ(reports, 1000);
}

TEST_F(HostActionsTest, are_undone_with_the_last_control) {
  int hidden = 0;
  actions.undo_at_end([&] { ++hidden; });
  {
    const HostControl other = actions.begin_control();
    {
      const HostControl control = actions.begin_control();
      EXPECT_EQ(run(control, "privacy"), "done");
      EXPECT_EQ(run(control, "block"), "done");
      EXPECT_EQ(run(control, "lockend"), "done");
    }
    EXPECT_EQ(run(other, "block"), "done");
    EXPECT_THAT(seat->take_log(), ElementsAre(covered, "block on"));
    EXPECT_EQ(hidden, 0);
  }
  EXPECT_THAT(log_of_the_end(), ElementsAre("lock", uncovered, "block off"));
  EXPECT_EQ(hidden, 1);

  actions.begin_control();
  EXPECT_THAT(log_of_the_end(), IsEmpty()) << "a later session begins without the wish to lock";
}

TEST_F(HostActionsTest, keep_their_order_however_quickly_they_come) {
  constexpr int sessions = 4;
  HostControl last = actions.begin_control();
  std::vector<std::thread> threads;
  for (int i = 0; i < sessions; ++i) {
    threads.emplace_back([&, i] {
      std::minstd_rand random(static_cast<unsigned>(i + 1));
      HostControl control = actions.begin_control();
      for (int step = 0; step < 300; ++step) {
        static constexpr const char* choices[] = {"privacy", "privacy:off", "block", "block:off", "lockend"};
        control.run_host_action(choices[random() % 5]);
        if (random() % 16 == 0) control = actions.begin_control();
      }
      // Each one's last word is the same, whoever comes last.
      control.run_host_action("lockend");
      control.run_host_action("privacy");
      EXPECT_EQ(run(control, "block"), "done");
    });
  }
  for (std::thread& thread : threads) thread.join();
  const std::vector<std::string> log = seat->take_log();
  const auto last_of = [&](std::string_view word) {
    return *std::find_if(log.rbegin(), log.rend(), [&](const std::string& line) { return line.starts_with(word); });
  };
  EXPECT_EQ(last_of("cover"), covered);
  EXPECT_EQ(last_of("block"), "block on");
  EXPECT_EQ(std::ranges::count(log, "block on"), std::ranges::count(log, "block off") + 1);
  EXPECT_EQ(std::ranges::count(log, "lock"), 0);

  last = actions.begin_control();
  EXPECT_THAT(seat->take_log(), IsEmpty()) << "another connection took over";
}

}  // namespace
}  // namespace zelto::host
