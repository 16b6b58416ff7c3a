#include "platform/programs.hpp"

#include <gtest/gtest.h>

#include <csignal>

#include "platform/web_page.hpp"
#include "support/test_home.hpp"

namespace zelto::platform {
namespace {

using namespace std::chrono_literals;

using Programs = test::TestHome;

ProgramRun run_script(const std::string& script, Duration time_limit = 20s, std::size_t output_limit = 1'000'000) {
  return run_program({"sh", "-c", script}, time_limit, output_limit);
}

TEST_F(Programs, arguments_arrive_as_they_are_and_results_come_back) {
  const ProgramRun run =
      run_program({"sh", "-c", R"(printf '%s|' "$@"; echo no >&2; exit 3)", "sh", "a b", "$HOME;'\""}, 20s, 100);
  EXPECT_EQ(run.exit_code, 3);
  EXPECT_EQ(run.output, "a b|$HOME;'\"|");
  EXPECT_EQ(run.errors, "no\n");
  EXPECT_EQ(run_script("kill -TERM $$").exit_code, 128 + SIGTERM);
  try {
    run_program({"zelto-no-such-program"}, 20s, 100);
    FAIL();
  } catch (const ProgramError& error) {
    EXPECT_EQ(error.step, ProgramError::Step::start);
    EXPECT_EQ(error.code().value(), ENOENT);
  }
}

TEST_F(Programs, a_talkative_program_never_waits_for_its_reader) {
  const ProgramRun run = run_script("head -c 3000000 /dev/zero; head -c 3000000 /dev/zero >&2", 20s, 1000);
  EXPECT_EQ(run.exit_code, 0);
  EXPECT_EQ(run.output.size(), 1000u);
  EXPECT_EQ(run.errors.size(), 1000u);
}

TEST_F(Programs, nobody_waits_for_what_a_program_leaves_running) {
  const Instant start = SteadyClock::now();
  EXPECT_EQ(run_script("echo done; sleep 5 &").output, "done\n");
  EXPECT_LT(SteadyClock::now() - start, 4s);
}

TEST_F(Programs, a_late_program_ends_with_all_that_it_started) {
  const std::string started = home_ / "started";
  const Instant start = SteadyClock::now();
  const ProgramRun run = run_script("sleep 30 & echo $! > " + started + "; wait", 500ms);
  EXPECT_EQ(run.exit_code, std::nullopt);
  EXPECT_LT(SteadyClock::now() - start, 10s);
  const pid_t sleeper = std::stoi(content(started));
  // Whoever inherits a dead process collects it at some time; until then it counts as a zombie.
  for (int i = 0; i < 100 && ::kill(sleeper, 0) == 0; ++i) {
    if (content("/proc/" + std::to_string(sleeper) + "/stat").find(") Z") != std::string::npos) return;
    std::this_thread::sleep_for(10ms);
  }
  EXPECT_NE(::kill(sleeper, 0), 0);
}

TEST_F(Programs, nobody_gets_more_time_by_talking) {
  const Instant start = SteadyClock::now();
  const ProgramRun run = run_script("yes", 300ms, 4);
  EXPECT_EQ(run.exit_code, std::nullopt);
  EXPECT_EQ(run.output, "y\ny\n") << "what it said before its end counts";
  EXPECT_LT(SteadyClock::now() - start, 10s);
}

TEST_F(Programs, a_script_is_never_cut_short_by_a_zero_byte) {
  EXPECT_THROW(run_script(std::string("touch half\0; touch whole", 24)), ProgramError);
}

TEST_F(Programs, a_program_finds_the_surroundings_it_is_given) {
  ::setenv("ZELTO_TEST_KEPT", "kept", 1);
  ::setenv("ZELTO_TEST_DROPPED", "dropped", 1);
  const Surroundings surroundings{.environment = {{"ZELTO_TEST_SET", "a=b c"}, {"ZELTO_TEST_DROPPED", std::nullopt}},
                                  .folder = home_,
                                  .output_file = home_ / "output",
                                  .own_session = true};
  const ProgramRun run = run_program({"sh", "-c",
                                      "echo one; echo two >&2; echo \"$ZELTO_TEST_KEPT|$ZELTO_TEST_SET|"
                                      "${ZELTO_TEST_DROPPED-none}\"; pwd; [ $(ps -o sid= $$) = $$ ] && echo alone"},
                                     20s, 100, surroundings);
  EXPECT_EQ(run.exit_code, 0);
  EXPECT_EQ(run.output, "");
  EXPECT_EQ(content(home_ / "output"), "one\ntwo\nkept|a=b c|none\n" + std::string(home_) + "\nalone\n");
}

TEST_F(Programs, a_watched_program_ends_when_it_is_asked_or_when_the_patience_is_over) {
  WatchedProgram quick({"sh", "-c", "exit 3"});
  EXPECT_EQ(quick.wait(20s), 3);
  quick.end(0s);
  EXPECT_EQ(quick.wait(0s), 3);

  const std::string ready = home_ / "ready";
  const auto wait_until_ready = [&] {
    while (!std::filesystem::exists(ready)) std::this_thread::sleep_for(5ms);
    std::filesystem::remove(ready);
  };
  WatchedProgram polite({"sh", "-c", "trap 'exit 7' TERM; touch \"$0\"; while :; do sleep 0.05; done", ready});
  wait_until_ready();
  EXPECT_EQ(polite.wait(10ms), std::nullopt);
  polite.end(20s);
  EXPECT_EQ(polite.wait(0s), 7);

  WatchedProgram deaf({"sh", "-c", "trap '' TERM; touch \"$0\"; while :; do sleep 0.05; done", ready});
  wait_until_ready();
  deaf.end(100ms);
  EXPECT_EQ(deaf.wait(0s), 128 + SIGKILL);
}

TEST_F(Programs, a_browser_may_stay_or_fail_at_once) {
  add_program("xdg-open",
              "printf '%s|' \"$@\" > \"$0.seen\"; case \"$1\" in *fail*) exit 4;; *stay*) exec sleep 4;; esac");
  EXPECT_TRUE(shell_open_url("https://a/?b=c&d=$e f"));
  EXPECT_EQ(content(home_ / "programs" / "xdg-open.seen"), "https://a/?b=c&d=$e f|");
  EXPECT_FALSE(shell_open_url("https://fail/"));
  EXPECT_TRUE(shell_open_url("https://stay/"));

  const auto before = ::signal(SIGCHLD, SIG_IGN);
  EXPECT_TRUE(shell_open_url("https://a/")) << "an application that ignores its programs has a browser too";
  ::signal(SIGCHLD, before);
}

}  // namespace
}  // namespace zelto::platform
