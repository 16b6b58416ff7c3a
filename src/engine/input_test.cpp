/*
 * Sends input events as JSON through the C interface and plays the host that receives them. The
 * fixture opens an active session with control and puts the sender of a small queue into its link,
 * while the tests hold the receiver. What the caller hears depends on the state of the session, on
 * room in the queue and, for some kinds of event, on the answer that the host gives to the
 * request.
 */
#include <fmt/format.h>

#include <thread>

#include "engine/engine_test.hpp"

namespace zelto::engine {
namespace {

using namespace std::chrono_literals;
using session::InputRequest;

constexpr const char* key = R"({"kind":"key","usage":4,"down":true})";
constexpr const char* pointer = R"({"kind":"pointer","x":1,"y":2})";
constexpr const char* text = R"({"kind":"text","text":"Hello"})";
constexpr const char* lock = R"({"kind":"action","name":"lock"})";
constexpr const char* quality = R"({"kind":"action","name":"quality:speed"})";
constexpr const char* second_display = R"({"kind":"select_display","index":1})";

/// A session whose events the test takes, as the media connection does.
class Input : public TestEngine {
protected:
  Input() {
    // Room for two requests: the tests below rely on exactly two pointer events filling the queue.
    auto [sender, receiver] = async::make_queue<InputRequest>(2);
    events_ = std::move(receiver);
    change([&](EngineSharedState& shared) {
      shared.sessions[0].control = true;
      shared.sessions[0].link.input = sender;
    });
  }

  /// "applied", "not applied" or the sentence for a failure.
  std::string input(const char* event) const { return input(event, id_); }
  std::string input(const char* event, const Uuid& session) const {
    return Interface::input(session.text().c_str(), event).second;
  }

  /// The same while a host answers.
  std::string input(const char* event, std::function<void(InputRequest)> host) {
    // The host needs a thread of its own, because the call below may block until the request is
    // answered.
    std::thread connection([&] {
      const async::Runtime runtime({"host", 1});
      auto request = runtime.spawn(events_.receive()).wait().value();
      if (request) host(std::move(*request));
    });
    const std::string result = input(event);
    connection.join();
    return result;
  }

  // Initialized before the constructor's body runs, so sessions[0] exists when the body changes
  // it.
  Uuid id_ = open_active_session();
  async::QueueReceiver<InputRequest> events_;
};

TEST_F(Input, waits_for_the_host_where_that_matters) {
  // Lets the request go unanswered. A key and a wheel count as applied once they are delivered,
  // but release_all waits for an answer and fails without one.
  const auto drop = [](InputRequest) {};
  const auto apply = [](InputRequest request) { request.answer.send(true); };
  const auto refuse = [](InputRequest request) { request.answer.send(false); };
  const auto fail = [](InputRequest request) { request.answer.send(tl::unexpected(EngineError("The host is busy"))); };
  EXPECT_EQ(input(key, drop), "applied");
  EXPECT_EQ(input(R"({"kind":"wheel","horizontal":0,"vertical":120})", drop), "applied");
  EXPECT_EQ(input(text, apply), "applied");
  EXPECT_EQ(input(R"({"kind":"button","button":1,"down":true})", refuse), "not applied");
  EXPECT_EQ(input(lock, fail), "The host is busy");
  EXPECT_EQ(input(R"({"kind":"release_all"})", drop), "Input transport closed");
}

TEST_F(Input, remembers_the_display_that_the_host_chose) {
  const auto display = [&] { return (*status()["sessions"].array())[0]["display"]; };
  // Only an answer of true is remembered: the refusal leaves display 0, and the same event then
  // stores index 1.
  input(second_display, [](InputRequest request) { request.answer.send(false); });
  EXPECT_EQ(display(), json::Value(0));
  input(second_display, [](InputRequest request) { request.answer.send(true); });
  EXPECT_EQ(display(), json::Value(1));
}

TEST_F(Input, a_pointer_never_waits_for_room) {
  EXPECT_EQ(input(pointer), "applied");
  EXPECT_EQ(input(pointer), "applied");
  const auto begin = SteadyClock::now();
  // Two events fill the queue, so the third is turned away at once. A key in the same place waits
  // up to 500 ms for room.
  EXPECT_EQ(input(pointer), "not applied");
  EXPECT_LT(SteadyClock::now() - begin, 500ms);
  EXPECT_EQ(input(key), "Could not deliver input within 500 ms");
  EXPECT_GE(SteadyClock::now() - begin, 500ms);
  // The queue is still full. The release of usage 4, whose press was tried just above, is applied
  // all the same, while usage 5 was never pressed here and runs into the limit.
  EXPECT_EQ(input(R"({"kind":"key","usage":4,"down":false})"), "applied") << "or it would stay down";
  EXPECT_EQ(input(R"({"kind":"key","usage":5,"down":false})"), "Could not deliver input within 500 ms");
  events_ = {};
  EXPECT_EQ(input(key), "not applied");
}

TEST_F(Input, keeps_its_order_while_it_waits_for_room) {
  for (int round = 0; round < 4; ++round) {
    EXPECT_EQ(input(pointer), "applied");
    EXPECT_EQ(input(pointer), "applied");
    // The queue is full, so the press has to wait. The pause lets it get in line before the
    // release starts, which must not overtake it.
    std::thread press([&] { EXPECT_EQ(input(key), "applied"); });
    std::this_thread::sleep_for(50ms);
    std::thread release([&] { EXPECT_EQ(input(R"({"kind":"key","usage":4,"down":false})"), "applied"); });
    std::this_thread::sleep_for(50ms);
    std::vector<bool> pressed;
    const async::Runtime host({"host", 1});
    // The two pointer events come out first and are skipped. Taking them makes room for the
    // waiting keys, which have to arrive as down and then up.
    while (pressed.size() < 2) {
      const auto request = host.spawn(events_.receive()).wait().value();
      if (const auto* const event = std::get_if<wire::input::Key>(&request->event)) pressed.push_back(event->down);
    }
    press.join(), release.join();
    EXPECT_EQ(pressed, std::vector({true, false}));
  }
}

TEST_F(Input, gives_up_on_a_silent_host) {
  const auto begin = SteadyClock::now();
  // The text fits into the queue, so the limit met here is not the 500 ms for delivery but the
  // longer one for the host's answer.
  EXPECT_EQ(input(text), "Input acknowledgment timed out");
  EXPECT_GE(SteadyClock::now() - begin, 3s);
}

TEST_F(Input, reaches_only_a_host_that_allows_it) {
  const auto set = [&](auto set_entry) { change([=](auto& shared) { set_entry(shared.sessions[0]); }); };
  set([](SessionEntry& entry) { entry.control = false; });
  EXPECT_EQ(input(key), "not applied");
  EXPECT_EQ(input(lock), "not applied");
  // A change of quality passes without control, unlike the key and the lock action just before it.
  EXPECT_EQ(input(quality, [](InputRequest request) { request.answer.send(true); }), "applied");
  set([](SessionEntry& entry) { entry.control = true, entry.phase = Phase::negotiating; });
  EXPECT_EQ(input(key), "not applied");
  set([](SessionEntry& entry) { entry.phase = Phase::active, entry.link.input = {}; });
  EXPECT_EQ(input(key), "The input transport is closed");
  set([](SessionEntry& entry) { entry.link.stop->raise(); });
  // The link still has no input sender, yet the sentence about the closed transport is gone: the
  // raised stop flag decides first.
  EXPECT_EQ(input(key), "not applied");
}

TEST_F(Input, goes_to_no_session_that_this_computer_hosts) {
  const Uuid hosted = Uuid::random();
  // The hosted session is active and allows control, so its being hosted here is all that speaks
  // against the event.
  change([&](EngineSharedState& shared) {
    shared.status.session = hosted;
    shared.status.phase = Phase::active;
    shared.status.control = true;
  });
  EXPECT_EQ(input(key, hosted), "not applied");
  change([](EngineSharedState& shared) { shared.stopping.raise(); });
  EXPECT_EQ(input(key, id_), "not applied");
}

}  // namespace
}  // namespace zelto::engine
