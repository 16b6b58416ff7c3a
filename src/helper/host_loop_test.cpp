#include "helper/host_loop.hpp"

#include <gmock/gmock.h>

#include <thread>

#include "async/runtime.hpp"
#include "helper/update_test.hpp"
#include "platform/scripted/scripted_seat.hpp"

namespace zelto::helper {
namespace {

using namespace std::chrono_literals;
using session::Phase;
using testing::HasSubstr;

/// The host of a computer that tests/services/seed.json knows.
class HostLoop : public UpdateTest {
protected:
  HostLoop() {
    const SigningKey key(Seed(sha256(as_bytes("Zelto Remote local device Front desk"))));
    const wire::SigninSettings settings{.device = *Uuid::parse("d0000000-0000-4000-8000-000000000001"),
                                        .profile = *Uuid::parse("b0000000-0000-4000-8000-000000000002"),
                                        .tenant = *Uuid::parse("c0000000-0000-4000-8000-000000000001"),
                                        .connection_id = 200'000'001,
                                        .generation = 1,
                                        .control = true};
    loop_ = runtime_.spawn(run_host_loop(core_, settings, std::make_shared<account::IdentityCell>(key), clock_));
  }

  /// Lets time pass until the log tells this.
  bool reaches(const std::string& line, Duration limit = 10min) {
    for (Duration passed{}; log().find(line) == std::string::npos; passed += 5s) {
      if (passed > limit) return false;
      pass(5s);
    }
    return true;
  }
  void pass(Duration time) {
    for (; time > Duration::zero(); time -= 5s) {
      clock_.skip(5s);
      std::this_thread::sleep_for(20ms);
    }
  }

  void show(Phase phase) {
    runtime_
        .spawn([](const session::EngineCore& core, Phase phase) -> async::Awaitable<> {
          (*co_await core.shared->lock()).status.phase = phase;
        }(core_, phase))
        .wait();
  }

  void attach_display() {
    seat_->with_script([](auto& script) {
      script.outputs = std::vector{platform::DisplayOutput{.name = "screen", .right = 1280, .bottom = 800}};
    });
  }

  const std::shared_ptr<platform::ScriptedSeat> seat_ = std::make_shared<platform::ScriptedSeat>();
  const session::EngineCore core_ = session::new_engine_core((home_ / "engine").string(), seat_);
  const async::Clock clock_;
  async::Runtime runtime_{{"test", 2}};
  async::Task<> loop_;
};

TEST_F(HostLoop, updates_the_program_between_sessions_only) {
  publish();
  ASSERT_TRUE(reaches("host registration failed: No display is available"));
  attach_display();
  ASSERT_TRUE(reaches("host ready: ")) << log();
  EXPECT_EQ(installed(), "old");
  ASSERT_TRUE(reaches("always-on program replaced")) << log();
  EXPECT_EQ(installed(), "new");

  install("old");
  show(Phase::active);
  ASSERT_TRUE(reaches("host active: "));
  const std::filesystem::path marker = platform::signin_session_marker_path();
  EXPECT_THAT(content(marker), testing::MatchesRegex("\\{\"since\":[0-9]+\\}"));
  pass(20min);
  EXPECT_EQ(installed(), "old");
  show(Phase::error);
  ASSERT_TRUE(reaches("host error: "));
  EXPECT_FALSE(std::filesystem::exists(marker));
}

}  // namespace
}  // namespace zelto::helper
