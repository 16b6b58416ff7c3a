/*
 * Drives the injector through its asynchronous calls and checks what arrives at a real X11
 * display, or at a scripted seat where the system has to refuse something. A session is opened
 * with a grant, packets go in as tasks, and destroying the injector sets off the release of
 * whatever is still held. That last work can outlive the injector, so the tests wait on the shared
 * `Unfinished` before they look at the outcome.
 */
#include "host/input/input_injector.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "async/runtime.hpp"
#include "host/input/grant_test.hpp"
#include "platform/linux/x11_seat.hpp"
#include "platform/scripted/virtual_server.hpp"
#include "platform/scripted/watcher_window.hpp"

namespace zelto::host {
namespace {

using namespace std::chrono_literals;
using testing::IsEmpty;
namespace input = wire::input;

/// A viewer's hands on a real desktop, moved by a session that has only one thread.
class HostInputInjectorTest : public testing::Test {
protected:
  template <class T>
  T run(async::Awaitable<T> body) {
    return runtime.spawn(std::move(body)).wait().value();
  }

  // Has to come before `inject`, which reads both the injector and the session set here. The
  // permit is asked on each press, so a test can hold up an injection by blocking in it.
  void open(std::function<bool()> permit) {
    injector = std::make_unique<HostInputInjector>(
        build_os_input_injector(platform::x11_seat(server.display()), {""},
                                {std::make_shared<std::atomic<bool>>(false), permit}),
        unfinished);
    session = run(injector->open_input_session(granted(peer, BootClock::now()))).value();
  }

  async::Awaitable<InputSessionResult> inject(wire::Input packet) { return inject_from(peer, std::move(packet)); }
  async::Awaitable<InputSessionResult> inject_from(const wire::AuthenticatedPeer& sender, wire::Input packet) {
    return injector->inject_input_for_session(session, granted(sender, BootClock::now()), sender, {""},
                                              std::move(packet));
  }

  // Members go in reverse order of declaration: the injector goes before the `unfinished` and the
  // runtime that it was built on, and the window before its server.
  platform::VirtualServer server;
  platform::WatcherWindow window{server.display()};
  const async::Runtime runtime{{"session"}};
  const async::Unfinished unfinished;
  const wire::AuthenticatedPeer peer = some_peer();
  std::unique_ptr<HostInputInjector> injector;
  Uuid session;
};

TEST_F(HostInputInjectorTest, types_and_clicks_and_leaves_nothing_held) {
  open([] { return true; });
  const auto hold_some = [&] {
    EXPECT_TRUE(run(inject(input::ButtonClick{1, true, 2})));
    // Usage 224 is the left Ctrl key, so one key and one button are down together.
    EXPECT_TRUE(run(inject(input::Key{224, true})));
    EXPECT_EQ(window.held_down().size(), 2u);
  };
  EXPECT_TRUE(run(inject(input::Text{SecretText("Aж")})));
  EXPECT_EQ(window.wait_for_text(3), "Aж");

  hold_some();
  EXPECT_TRUE(run(inject(input::ReleaseAll{})));
  EXPECT_THAT(window.held_down(), IsEmpty());
  hold_some();
  // A living injector counts as unfinished work. Its destruction starts the last releases, and the
  // window may be looked at when the longer wait has succeeded.
  EXPECT_FALSE(run(unfinished.done_within(1ms)));
  injector = nullptr;
  EXPECT_TRUE(run(unfinished.done_within(10s)));
  EXPECT_THAT(window.held_down(), IsEmpty());
}

TEST_F(HostInputInjectorTest, leaves_the_thread_of_its_session_free) {
  std::promise<void> go;
  const std::shared_future<void> gone = go.get_future().share();
  // Gives up after 10 seconds and then answers no, so a blocked session thread shows as a refused
  // first key instead of a test that hangs.
  open([gone] { return gone.wait_for(10s) == std::future_status::ready; });
  auto first = runtime.spawn(inject(input::Key{4, true}));
  // A release asks for no permit, so nothing but the order of asking makes it wait behind the
  // press.
  auto second = runtime.spawn(inject(input::Key{4, false}));
  // Only the session's thread can let the first one go on.
  runtime
      .spawn([&]() -> async::Awaitable<> {
        // The coroutine reaches `go` through the lambda object, a temporary that lives until the
        // end of this statement. The wait has to stay in the same statement for that reason.
        go.set_value();
        co_return;
      }())
      .wait();
  EXPECT_TRUE(second.wait().value());
  EXPECT_TRUE(first.wait().value());
  EXPECT_THAT(window.wait_for_events(2), testing::ElementsAre("key a", "key release a")) << "in the order of asking";
}

TEST_F(HostInputInjectorTest, serves_two_connections_of_a_session_at_once) {
  open([] { return true; });
  wire::AuthenticatedPeer next = peer;
  // A different transcript hash is enough to make this another connection of the same viewer.
  next.transcript_hash = {9};
  std::vector<async::Task<InputSessionResult>> tasks;
  for (int i = 0; i < 20; ++i) {
    // Runs in rounds of four: for i = 0 and 1 both connections press the key, for 2 and 3 both
    // release it. Twenty tasks make five rounds.
    tasks.push_back(runtime.spawn(inject_from(i % 2 == 0 ? peer : next, input::Key{4, i % 4 < 2})));
  }
  for (auto& task : tasks) EXPECT_TRUE(task.wait().value());
}

TEST_F(HostInputInjectorTest, holds_nothing_at_a_desktop_that_is_gone) {
  open([] { return true; });
  // One usage for each way through the key map: 4 is in the common table, 104 (F13) goes by its
  // virtual key, 225 (left Shift) is a modifier.
  for (const std::uint16_t usage : {4, 104, 225}) EXPECT_TRUE(run(inject(input::Key{usage, true})));
  EXPECT_TRUE(run(inject(input::Button{1, true})));
  // The server goes while three keys and a button are down. Releases that can no longer arrive
  // must not keep the work unfinished.
  server.stop();
  injector = nullptr;
  EXPECT_TRUE(run(unfinished.done_within(1s)));
}

TEST(RefusedReleases, AreTriedAgainUntilTheSystemTakesThem) {
  const auto seat = seat_with_one_display();
  const auto let_system_take_input = [&](bool takes) {
    seat->with_script([=](platform::ScriptedSeat::Script& script) { script.takes_input = takes; });
  };
  // Taking the log empties it, so the entries are gathered here between polls, for up to 10
  // seconds. Whole entries are compared: "refused scan 30 up" does not pass for "scan 30 up".
  const auto system_log_has = [&](const char* event) {
    std::vector<std::string> log;
    for (const Instant end = SteadyClock::now() + 10s; std::ranges::find(log, event) == log.end();) {
      if (SteadyClock::now() > end) return false;
      std::this_thread::sleep_for(10ms);
      std::ranges::move(seat->take_log(), std::back_inserter(log));
    }
    return true;
  };
  const async::Runtime runtime({"session"});
  const async::Unfinished unfinished;
  const wire::AuthenticatedPeer peer = some_peer();
  const wire::SessionConsent consent = granted(peer, BootClock::now());
  auto injector = std::make_unique<HostInputInjector>(
      build_os_input_injector(seat, {""}, {std::make_shared<std::atomic<bool>>(false), [] { return true; }}),
      unfinished);
  const Uuid session = runtime.spawn(injector->open_input_session(consent)).wait().value().value();
  ASSERT_TRUE(runtime.spawn(injector->inject_input_for_session(session, consent, peer, {""}, input::Key{4, true}))
                  .wait()
                  .value());
  // The refusal must be in place before the injector goes, or the first release would succeed and
  // there would be nothing to try again.
  let_system_take_input(false);
  injector = nullptr;
  EXPECT_TRUE(system_log_has("refused scan 30 up"));
  // Input is taken again after a refusal has been seen, so the release that follows is a later
  // attempt.
  let_system_take_input(true);
  EXPECT_TRUE(system_log_has("scan 30 up"));
  EXPECT_TRUE(runtime.spawn(unfinished.done_within(10s)).wait().value());
}

}  // namespace
}  // namespace zelto::host
