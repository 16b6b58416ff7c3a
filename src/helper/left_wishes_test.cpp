#include "helper/left_wishes.hpp"

#include <gmock/gmock.h>

#include <fstream>
#include <functional>
#include <regex>
#include <thread>

#include "async/blocking.hpp"
#include "async/runtime.hpp"
#include "host/host_actions.hpp"
#include "platform/folders.hpp"
#include "platform/scripted/scripted_seat.hpp"
#include "support/eventually.hpp"
#include "support/test_home.hpp"

namespace zelto::helper {
namespace {

using namespace std::chrono_literals;
using host::HostControl;
using platform::ScriptedSeat;
using testing::ElementsAre;

const std::string cover = "cover with Zelto Remote · A technician is working on this computer ";

class LeftWishes : public test::TestHome {
protected:
  LeftWishes() {
    ::setenv("ProgramData", home_.c_str(), 1);
    std::filesystem::create_directories(platform::program_data_folder());
  }
  ~LeftWishes() override { ::unsetenv("ProgramData"); }

  /// The host of one screen after the other.
  struct Host {
    std::shared_ptr<ScriptedSeat> seat = std::make_shared<ScriptedSeat>();
    session::EngineCore core;
    std::optional<HostControl> session;

    void begin_session() { session = core.part<host::HostActions>()->begin_control(); }
  };
  Host new_host() const {
    Host host;
    host.core = session::new_engine_core((home_ / "engine").string(), host.seat);
    return host;
  }

  static async::Awaitable<> become_ready(session::EngineCore core) {
    const auto shared = co_await core.shared->lock();
    shared->status.phase = session::Phase::ready;
  }

  std::vector<std::string> log_of_the_end(const Host& host) const {
    EXPECT_TRUE(runtime_.spawn(host.core.unfinished.done_within(10s)).wait().value());
    return host.seat->take_log();
  }

  const async::Runtime runtime_{{"test"}};
  const async::Clock clock_;
};

TEST_F(LeftWishes, hold_on_the_next_screen_until_their_session_ends) {
  const std::filesystem::path file = platform::program_data_folder() / "session-wishes.json";
  const auto leave = [&](unsigned seconds_ago) {
    Host host = new_host();
    host.begin_session();
    for (const char* action : {"privacy", "block", "block:off", "lockend"}) host.session->run_host_action(action);
    leave_wishes(host.core);
    const std::string text = content(file);
    std::ofstream(file) << std::regex_replace(text, std::regex("[0-9]+"), std::to_string(unix_seconds() - seconds_ago));
  };
  const struct {
    const char* name;
    std::function<void(Host&)> go_on;
  } cases[] = {
      {"the session comes back", [](Host& host) { host.begin_session(); }},
      {"it does not", [&](Host&) { clock_.skip(2min); }},
      {"it could, but does not",
       [&](Host& host) {
         clock_.skip(40s);
         std::this_thread::sleep_for(300ms);
         EXPECT_THAT(host.seat->take_log(), testing::IsEmpty()) << "before the service knows the new host";
         runtime_.spawn(become_ready(host.core)).wait();
         std::this_thread::sleep_for(300ms);  // until it has been seen
         clock_.skip(31s);
       }},
  };
  for (const auto& [name, go_on] : cases) {
    SCOPED_TRACE(name);
    leave(50);
    const std::string left = content(file);
    Host next = new_host();
    next.seat->with_script([](auto& script) { script.protection_failure = platform::Failure::not_found(); });
    async::Task<> taking_up = runtime_.spawn(take_up_wishes(next.core, clock_));
    const async::Task<> renewal = runtime_.spawn(renew_wishes(next.core, clock_));
    std::this_thread::sleep_for(100ms);
    next.seat->with_script([](auto& script) { script.protection_failure.reset(); });  // the screen is ready now
    const auto is_covered = [&] {
      const std::vector<std::string> log = next.seat->take_log();
      return !log.empty() && log.back() == cover + "on";
    };
    EXPECT_TRUE(test::eventually(is_covered));
    leave_wishes(next.core);
    EXPECT_EQ(content(file), left) << "or hosts that always fail would hide the screen for ever";
    go_on(next);
    EXPECT_TRUE(test::eventually([&] { return taking_up.try_take().has_value(); }, 10s));
    if (next.session) EXPECT_THAT(next.seat->take_log(), testing::IsEmpty());
    next.session.reset();
    EXPECT_THAT(log_of_the_end(next), ElementsAre("lock", cover + "off"));
  }

  leave(50);
  {
    const Host hasty = new_host();
    const async::Task<> taking_up = runtime_.spawn(take_up_wishes(hasty.core, clock_));
    runtime_.spawn(async::blocking([&] { leave_wishes(hasty.core); })).wait();
    EXPECT_TRUE(std::filesystem::exists(file)) << "although the host ends as soon as it has begun";
  }

  leave(100);
  Host late = new_host();
  runtime_.spawn(take_up_wishes(late.core, clock_)).wait();
  EXPECT_THAT(late.seat->take_log(), testing::IsEmpty()) << "nobody comes back after so long";

  leave_wishes(late.core);
  EXPECT_FALSE(std::filesystem::exists(file)) << "nothing is switched on";
}

}  // namespace
}  // namespace zelto::helper
