#include <gtest/gtest.h>

#include "base/error.hpp"
#include "registration/questions/open_requests.hpp"
#include "registration/questions/prepared_transports.hpp"
#include "registration/questions/relay_lease.hpp"
#include "registration/questions/relay_requests.hpp"

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;

TEST(RelayLease, has_to_keep_to_its_bounds) {
  constexpr std::uint64_t now = 1'800'000'000, authorized_until = now + 900;
  constexpr const char* bad_bounds = "Relay configuration has invalid bounds or expiry";
  constexpr const char* bad_server = "Invalid relay configuration bounds";
  const wire::IceServer server{{"turn:example.com"}, SecretText("name"), SecretText("word")};
  const auto with = [&](auto change) {
    wire::IceServer changed = server;
    change(changed);
    return std::vector{server, changed};
  };
  const struct {
    const char* name;
    std::uint64_t expires_at;
    std::vector<wire::IceServer> servers;
    std::string expected;
  } cases[] = {
      {"sound", authorized_until, {server}, "fine"},
      {"no relays", now + 1, {}, "fine"},
      {"over", now, {server}, bad_bounds},
      {"longer than the authorization", authorized_until + 1, {server}, bad_bounds},
      {"many", now + 1, std::vector(9, server), bad_bounds},
      {"no address", now + 1, with([](auto& s) { s.urls.clear(); }), bad_server},
      {"many addresses", now + 1, with([](auto& s) { s.urls.resize(9, "x"); }), bad_server},
      {"long address", now + 1, with([](auto& s) { s.urls[0].resize(1025); }), bad_server},
      {"long name", now + 1, with([](auto& s) { s.username = SecretText(std::string(257, 'x')); }), bad_server},
      {"long word", now + 1, with([](auto& s) { s.credential = SecretText(std::string(1025, 'x')); }), bad_server},
  };
  for (const auto& one : cases) {
    std::string result = "fine";
    try {
      check_relay_lease({one.expires_at, one.servers}, now, authorized_until);
    } catch (const EngineError& failure) {
      result = failure.what();
    }
    EXPECT_EQ(result, one.expected) << one.name;
  }
  EXPECT_TRUE(is_sound_relay_lease({now + 3600, {}}, now, now + 9999));
  EXPECT_FALSE(is_sound_relay_lease({now + 3601, {}}, now, now + 9999));
}

TEST(RelayRequests, keep_an_early_lease_until_the_session_is_accepted) {
  const LinkId first = LinkId::random(), second = LinkId::random();
  const BootInstant now = BootClock::now();
  RelayRequests requests;
  requests.mark_early(first, now);
  requests.mark_early(second, now + 1s);
  requests.park(first, {7, {}});
  EXPECT_EQ(requests.take_refused(), second) << "the other one was answered";
  EXPECT_EQ(requests.take_refused(), std::nullopt);
  requests.forget_old(now + 119s);
  EXPECT_EQ(requests.take_parked(first)->expires_at, 7u);
  EXPECT_FALSE(requests.take_parked(first) || requests.is_early(first));

  requests.mark_early(first, now);
  requests.park(first, {7, {}});
  requests.forget_old(now + 120s);
  EXPECT_FALSE(requests.take_parked(first));
}

TEST(PendingRequests, are_answered_in_the_order_in_which_they_were_sent) {
  const LinkId slow = LinkId::random(), quick = LinkId::random();
  const BootInstant now = BootClock::now();
  PendingRequests requests;
  requests.prepare({.entry = slow, .target = 1});
  requests.prepare({.entry = quick, .target = 2});
  EXPECT_FALSE(requests.take_oldest_sent());
  requests.mark_sent(quick, {}, now);
  requests.mark_sent(slow, {}, now + 1s);
  requests.cancel(slow);
  EXPECT_FALSE(requests.waits_in_vain(now + 19s));
  EXPECT_TRUE(requests.waits_in_vain(now + 20s));
  EXPECT_EQ(requests.take_oldest_sent()->entry, quick);
  EXPECT_FALSE(requests.has_target(2));
  EXPECT_TRUE(requests.take_oldest_sent()->cancelled);
}

TEST(AskAgain, goes_on_for_a_minute) {
  using enum RepeatStep;
  const struct {
    bool is_connected, is_pending;
    Duration age;
    std::optional<Duration> repeated;
    RepeatStep expected;
  } cases[] = {
      {false, false, 0s, {}, repeat}, {false, false, 9s, 999ms, wait}, {false, false, 9s, 1s, repeat},
      {false, true, 59s, 5s, wait},   {false, true, 60s, 5s, give_up}, {false, false, 60s, 5s, give_up},
      {true, true, 60s, 5s, finish},
  };
  for (const auto& one : cases) {
    EXPECT_EQ(ask_again_step(one.is_connected, one.is_pending, one.age, one.repeated), one.expected) << one.age.count();
  }
}

TEST(PreparedTransports, are_asked_for_now_and_then) {
  const BootInstant now = BootClock::now();
  PreparedTransports transports;
  EXPECT_TRUE(transports.may_ask(now));
  transports.mark_asked(now);
  EXPECT_FALSE(transports.may_ask(now + 12s));
  EXPECT_TRUE(transports.may_ask(now + 12s + 1ns));
  EXPECT_TRUE(transports.take_answer());
  EXPECT_FALSE(transports.take_answer() || transports.take_refusal());
  for (int i = 1; i < 6; ++i) transports.mark_asked(now + i * 13s);
  EXPECT_FALSE(transports.may_ask(now + 600s)) << "six are enough for ten minutes";
  EXPECT_TRUE(transports.may_ask(now + 600s + 1ns));

  transports.drop();
  EXPECT_FALSE(transports.take_answer()) << "nobody wants it any more";
  transports.mark_asked(now + 700s);
  transports.drop();
  EXPECT_TRUE(transports.take_refusal()) << "the service may still refuse it";

  auto queue = async::make_queue<session::PeerSessionStart>(1);
  transports.set_prepared(session::PreparedConnection{.session = queue.sender, .lease = {}, .stop = {}});
  EXPECT_FALSE(transports.may_ask(now + 999s));
  transports.reserve();
  EXPECT_FALSE(transports.may_ask(now + 999s));
  transports.reserved()->stop.raise();
  EXPECT_EQ(transports.reserved(), nullptr);
  EXPECT_TRUE(transports.may_ask(now + 999s));
}

}  // namespace
}  // namespace zelto::registration
