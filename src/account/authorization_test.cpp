/*
 * Checks who may act for the signed-in person and for how long. The first test works on a bare
 * list of operations; the others sign a person in through the fixture, alter single fields of the
 * state, and look at the answer or the status that follows. Expiry, renewal time and keep_alive
 * are set or awaited directly, so that each limit is met without waiting for real time.
 */
#include "account/account_authorization.hpp"
#include "account/sign_in_test.hpp"

namespace zelto::account {
namespace {

using namespace std::chrono_literals;
using Kind = ProtectedOperation::Kind;

// Sessions do not count towards the limit: 64 of them and 16 requests fit, and only the 17th
// request is refused.
TEST(Operations, sixteen_requests_run_at_once_and_any_number_of_sessions) {
  ProtectedOperations list;
  std::vector<ProtectedOperation> running;
  const auto start = [&](Kind kind) {
    running.push_back({.kind = kind});
    register_account_operation(list, running.back());
  };
  for (int i = 0; i < 64; ++i) start(Kind::session);
  for (int i = 0; i < 16; ++i) start(Kind::request);
  // Registering the same operation again adds no entry, so the list stays at 64 + 16 = 80.
  register_account_operation(list, running.back());
  EXPECT_EQ(list.size(), 80u);
  EXPECT_THROW(start(Kind::request), EngineError);
  // The refused one was already appended, which makes 81. Cutting to 79 drops it and one
  // registered request, so 15 requests remain and one place is free.
  running.resize(79);  // one more has ended, besides the one that was refused
  start(Kind::request);
  // Indexes 64 to 79 are requests, so 70 is one of them. Raising its stop frees its place although
  // the object still exists.
  running[70].stop.raise();
  start(Kind::request);

  cancel_account_operations(list);
  EXPECT_TRUE(list.empty());
  for (const ProtectedOperation& each : running) EXPECT_TRUE(each.stop.is_raised());
}

class Authorization : public SignInTest {
protected:
  // Turns both outcomes into text, so that a case can compare a refusal and a success in the same
  // way.
  std::string ask() {
    auto outcome = runtime_.spawn(current_account_authorization(account_)).wait();
    return outcome.failure() ? outcome.failure()->what() : "authorized";
  }
};

TEST_F(Authorization, needs_a_current_sign_in) {
  constexpr const char* nobody = "A current, verified Zelto sign-in is required";
  EXPECT_EQ(ask(), nobody);
  sign_in("max@example.com");
  const AccountAuthorization authorization = run(current_account_authorization(account_));
  EXPECT_EQ(authorization.identity.profile, status().account->profile);
  EXPECT_FALSE(authorization.identity.is_staff);

  // Applies one change, asks, and puts the four fields back, so that every case starts from the
  // same valid sign-in. A case that changes another field has to add it to both lists.
  const auto with_change = [&](auto change) {
    AccountState kept;
    change_state([&](AccountState& state) {
      kept.authorization = state.authorization;
      kept.service = state.service;
      kept.authorization_expiry = state.authorization_expiry;
      kept.phase = state.phase;
      change(state);
    });
    const std::string answer = ask();
    change_state([&](AccountState& state) {
      state.authorization = kept.authorization;
      state.service = kept.service;
      state.authorization_expiry = kept.authorization_expiry;
      state.phase = kept.phase;
    });
    return answer;
  };
  const std::uint64_t now = account_->clock.unix_now();
  // The end is exclusive: in the very second of the expiry the authorization no longer counts.
  EXPECT_EQ(with_change([&](AccountState& state) { state.authorization_expiry = now; }), nobody);
  EXPECT_EQ(with_change([](AccountState& state) { state.authorization.reset(); }), "Account authorization unavailable");
  EXPECT_EQ(with_change([](AccountState& state) { state.service.reset(); }), "Identity service unavailable");
  EXPECT_EQ(with_change([](AccountState& state) { state.phase = Phase::verifying; }), nobody);
  EXPECT_EQ(with_change([](AccountState& state) { state.phase = Phase::error; }), "authorized") << "only out of reach";
  EXPECT_EQ(ask(), "authorized");
}

TEST_F(Authorization, is_renewed_before_it_ends) {
  // The expected lead is a quarter of the lifetime, rounded down and at most 300 seconds: 1000
  // gives 250, 5 gives 1. Lifetimes under 5 seconds or over 31 days (2'678'400) fail the sign-in.
  const struct {
    std::uint64_t lifetime;
    std::uint64_t renewed_before_end;  // 0 when the sign-in fails
  } cases[] = {{2'678'400, 300}, {1000, 250}, {20, 5}, {5, 1}, {4, 0}, {0, 0}, {2'678'401, 0}};
  for (const auto& [lifetime, renewed_before_end] : cases) {
    services_.control("told_lifetime", json::object({{"seconds", lifetime}}));
    sign_in("max@example.com");
    change_state([&](AccountState& state) {
      // After a failed sign-in both times are 0, so their difference is 0 as well.
      EXPECT_EQ(state.authorization_expiry - state.refresh_time, renewed_before_end) << lifetime;
      EXPECT_EQ(state.phase == Phase::authenticated, renewed_before_end > 0) << state.message;
      EXPECT_LE(state.authorization_expiry, unix_seconds() + 3600) << "the token itself ends before";
    });
    run(sign_out(account_));
  }
}

TEST_F(Authorization, ends_by_itself_only_when_nothing_renews_it) {
  sign_in("ada@example.com");
  account_->clock.skip(2h);
  EXPECT_EQ(told(), "error: Account authorization expired; sign in again");
  // The first look revoked the tokens; the second finds none and must still tell the same phase
  // and sentence.
  EXPECT_EQ(told(), "error: Account authorization expired; sign in again");

  // The computer slept. Whoever looks first when it wakes up does not end the sign-in.
  account_ = new_account_state();
  sign_in("max@example.com");
  // Without a living keep_alive the next look would end the sign-in, so the test first waits until
  // something holds it.
  pass_time_until([&] {
    bool is_kept_alive = false;
    change_state([&](AccountState& state) { is_kept_alive = !state.keep_alive.expired(); });
    return is_kept_alive;
  });
  // Second 1 of 1970 is long past, so only the renewal keeps this sign-in from being ended.
  change_state([&](AccountState& state) { state.authorization_expiry = 1; });
  EXPECT_EQ(told(), "authenticated: Zelto account verified");
}

}  // namespace
}  // namespace zelto::account
