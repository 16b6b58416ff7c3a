/*
 * Tests how long a sign-in lasts through shutdowns, starts, renewals and outages of the service. A
 * typical test signs in, makes the test service fail, delay or change its answers, drives the
 * account, and then compares the phase and message from told() and the token from saved(). start()
 * puts a new state in place of the old one, so what was held in memory is gone and the disk has to
 * supply the sign-in. TwoEngines adds a second state and swaps it with the first, so that the same
 * helpers drive either engine.
 */
#include "account/account_authorization.hpp"
#include "account/mfa.hpp"
#include "account/sign_in_test.hpp"
#include "account/workspaces.hpp"
#include "support/full_disk.hpp"

namespace zelto::account {
namespace {

using namespace std::chrono_literals;

constexpr const char* verified = "authenticated: Zelto account verified";
constexpr const char* kept = "signed_out: Signed in on this computer until you sign out";
constexpr const char* forgotten = "signed_out: Signed out of this Zelto Remote session";
constexpr const char* out_of_reach =
    "signed_out: Could not reach Zelto sign-in service. Check your connection and try again.";

class StaySignedIn : public SignInTest {
protected:
  void shut_down() { run(end_sign_in_for_shutdown(account_)); }

  /// What the next start of the application finds.
  void start() {
    account_ = new_account_state();
    run(restore_saved_sign_in(account_));
  }

  /// Waits until the service is asked for new tokens.
  void wait_for_exchange() {
    // requests() hands out what has come since its last call. Tests whose sign-in or earlier start
    // may have asked for tokens therefore call it once beforehand, or that old request would end
    // the wait too early.
    const auto is_asked = [&] {
      const auto requests = services_.requests();
      return std::ranges::any_of(requests, [](const std::string& each) { return each.find("/token?") != each.npos; });
    };
    while (!is_asked()) std::this_thread::sleep_for(1ms);
  }

  /// The service fails that many requests.
  Duration renew_without_service(int requests) {
    services_.control("fault", json::object({{"times", requests}, {"unheard", true}, {"status", 503}}));
    return renew();
  }

  bool is_restored() { return run(remembered_sign_in_flag(account_)); }
};

// A shutdown that keeps the sign-in asks the service for nothing, whereas a sign-out clears the
// disk and ends the session there too. Putting the old token back on the disk afterwards proves
// the second part: the next start is refused and removes it.
TEST_F(StaySignedIn, lasts_until_the_person_signs_out) {
  sign_in("max@example.com");
  services_.requests();
  shut_down();
  EXPECT_EQ(told(), kept);
  EXPECT_TRUE(services_.requests().empty());
  start();
  settle();
  EXPECT_EQ(told(), verified);
  EXPECT_TRUE(is_restored());
  EXPECT_TRUE(status().account->remembered);
  const std::string token = saved();
  run(sign_out(account_));
  EXPECT_EQ(told(), forgotten);
  EXPECT_EQ(saved(), "nothing");

  // The service has forgotten it as well.
  save_session(token);
  start();
  settle();
  EXPECT_EQ(told(), "signed_out: Your saved sign-in expired. Sign in again.");
  EXPECT_EQ(saved(), "nothing");
}

// Turning the choice off clears the disk at once, and turning it on again writes the very token
// that is still held in memory. After a shutdown there is no sign-in left to save, so turning it
// on then writes nothing.
TEST_F(StaySignedIn, is_the_choice_of_the_person) {
  sign_in("max@example.com");
  const std::string token = saved();
  EXPECT_EQ(tell(set_stay_signed_in(account_, false)), "done");
  EXPECT_EQ(saved(), "nothing");
  EXPECT_FALSE(status().account->remembered);
  std::uint64_t generation = 0;
  change_state([&](AccountState& state) { generation = state.generation; });
  // A save that arrives late carries the current generation and must still write nothing, because
  // the choice has been turned off. The generation alone would not stop it.
  run(remember_sign_in(account_, generation, SecretText("late")));
  EXPECT_EQ(saved(), "nothing");
  EXPECT_EQ(tell(set_stay_signed_in(account_, true)), "done");
  EXPECT_EQ(saved(), token);
  run(set_stay_signed_in(account_, false));
  shut_down();
  EXPECT_EQ(told(), forgotten);
  EXPECT_EQ(saved(), "nothing");
  EXPECT_EQ(tell(set_stay_signed_in(account_, true)), "done");
  EXPECT_EQ(saved(), "nothing");
}

// A state that holds no tokens says nothing about the disk, so its shutdown must leave the saved
// token alone. This is checked before any restore and again after one that failed for want of a
// service.
TEST_F(StaySignedIn, survives_a_shutdown_without_a_sign_in) {
  sign_in("max@example.com");
  const std::string token = saved();

  account_ = new_account_state();
  shut_down();
  EXPECT_EQ(saved(), token) << "before anybody asked";

  services_.control("fault", json::object({{"times", 1000}, {"unheard", true}, {"status", 503}}));
  start();
  // The start keeps trying for about half a minute before it leaves the verifying phase.
  EXPECT_GT(pass_time_until([&] { return status().phase != Phase::verifying; }), 29s);
  EXPECT_EQ(told(), "signed_out: Could not reach Zelto sign-in service. Check your connection and try again.");
  // A second restore in the same run must not go back to verifying.
  run(restore_saved_sign_in(account_));
  EXPECT_EQ(status().phase, Phase::signed_out) << "tried twice";
  shut_down();
  EXPECT_EQ(told(), kept);
  EXPECT_EQ(saved(), token) << "after a start without a service";

  services_.control("mend");
  start();
  settle();
  EXPECT_EQ(told(), verified);
}

/// The old token has lost its worth as soon as the service has heard the request.
TEST_F(StaySignedIn, a_shutdown_waits_for_the_new_token) {
  sign_in("max@example.com");
  // The shutdown meets the exchange once in a renewal of a running sign-in and once in a start
  // that is still restoring one.
  for (const bool resumes : {false, true}) {
    const std::string token = saved();
    services_.requests();
    // The delay keeps the exchange open, so the shutdown begins while the handover lock is held.
    services_.spoil("/auth/v1/token", R"({"delay":300})");
    resumes ? start() : begin_renewal();
    wait_for_exchange();
    shut_down();
    EXPECT_EQ(told(), kept);
    // The new token is already on the disk when the shutdown returns. If the old one still lay
    // there, the start below would be refused.
    EXPECT_NE(saved(), token);
    start();
    settle();
    EXPECT_EQ(told(), verified);
  }
}

// The same 401 is given twice. In a renewal it ends the sign-in in memory and leaves the token on
// the disk, while in a start it removes the token as well.
TEST_F(StaySignedIn, a_refusal_ends_the_sign_in_but_only_a_start_forgets_it) {
  sign_in("max@example.com");
  const std::string token = saved();
  services_.spoil("/auth/v1/token", R"({"unheard":true,"status":401})");
  renew();
  EXPECT_EQ(told(), "error: Identity request was denied (HTTP 401)");
  EXPECT_EQ(saved(), token);
  services_.spoil("/auth/v1/token", R"({"unheard":true,"status":401})");
  start();
  settle();
  EXPECT_EQ(told(), "signed_out: Your saved sign-in expired. Sign in again.");
  EXPECT_EQ(saved(), "nothing");
}

// These answers have the status codes of a refusal, but their bodies do not speak about the token,
// as with the login page of a network. They have to count as an outage: both the renewal and the
// start try again and get through after two of them.
TEST_F(StaySignedIn, is_not_for_whoever_stands_before_the_service_to_end) {
  sign_in("max@example.com");
  const std::pair<int, const char*> answers[] = {{403, "<html>Sign in to this network</html>"},
                                                 {401, R"({"message":"No API key found in request"})"},
                                                 {403, "Forbidden"}};
  for (const auto& [code, text] : answers) {
    const SecretText fault =
        json::write(json::object({{"times", 2}, {"unheard", true}, {"status", code}, {"body", text}}));
    services_.spoil("/auth/v1/token", fault.view());
    renew();
    EXPECT_EQ(told(), verified) << text;
    shut_down();
    services_.spoil("/auth/v1/token", fault.view());
    start();
    // The start has two faults to get past as well, so time moves on until it is authenticated.
    pass_time_until([&] { return status().phase == Phase::authenticated; });
    EXPECT_EQ(told(), verified) << text;
  }
}

// The test changes what the state holds, not what the service answers, so the next answer no
// longer fits the user or the profile. Such a mismatch must end the sign-in in under 3 s, without
// the minute of further tries that an outage gets.
TEST_F(StaySignedIn, ends_at_once_when_it_would_go_on_for_somebody_else) {
  const std::pair<void (*)(AccountState&), const char*> cases[] = {
      {[](AccountState& state) { state.user = Uuid::random(); }, "error: Sign-in identity changed; sign in again"},
      {[](AccountState& state) { state.authorization->profile = Uuid::random(); },
       "error: Account authorization changed; sign in again"},
  };
  for (const auto& [change, expected] : cases) {
    sign_in("max@example.com");
    run(set_stay_signed_in(account_, false));
    change_state(change);
    EXPECT_LT(renew(), 3s) << expected;
    EXPECT_EQ(told(), expected);
  }
}

// Fourteen failures take more than 50 s and the sign-in survives them. With 1000 it gives up after
// 55 to 95 s and shows the error, but goes on trying in the background.
TEST_F(StaySignedIn, outlasts_almost_a_minute_without_a_service) {
  sign_in("max@example.com");
  EXPECT_GT(renew_without_service(14), 50s);
  EXPECT_EQ(told(), verified);
  const ProtectedOperation registration{.kind = ProtectedOperation::Kind::session};
  change_state([&](AccountState& state) { register_account_operation(state.operations, registration); });
  const Duration passed = renew_without_service(1000);
  EXPECT_GT(passed, 55s);
  EXPECT_LT(passed, 95s);  // or one more try, before the test looks
  EXPECT_EQ(told(), "error: Identity request was denied (HTTP 503)");
  EXPECT_FALSE(status().account);
  // After half an hour of failures the error still stands. Once the service is mended, the sign-in
  // comes back by itself within 35 s, which bounds the pause between two tries.
  pass_time(30min);
  EXPECT_EQ(told(), "error: Identity request was denied (HTTP 503)");
  services_.control("mend");
  EXPECT_LT(pass_time_until([&] { return told() == verified; }), 35s);
  // The operation was registered before the outage and must not be stopped by it, since the
  // sign-in came back.
  EXPECT_FALSE(registration.stop.is_raised());

  // A shutdown while the error is showing still keeps the sign-in for the next start.
  renew_without_service(1000);
  services_.control("mend");
  shut_down();
  EXPECT_EQ(told(), kept);
  start();
  settle();
  EXPECT_EQ(told(), verified);
}

// Without a saved sign-in the limit is the expiry of the authorization and not a minute. With 300
// s left, 23 failures over more than 80 s do no harm, while 1000 failures end the sign-in only
// after 290 s and then stop its operations.
TEST_F(StaySignedIn, who_does_not_stay_goes_on_until_the_sign_in_expires) {
  sign_in("max@example.com");
  run(set_stay_signed_in(account_, false));
  const ProtectedOperation registration{.kind = ProtectedOperation::Kind::session};
  const auto let_expire_in_five_minutes = [&](AccountState& state) {
    state.authorization_expiry = account_unix_time_now(account_->clock) + 300;
  };
  change_state([&](AccountState& state) { register_account_operation(state.operations, registration); });
  change_state(let_expire_in_five_minutes);
  EXPECT_GT(renew_without_service(23), 80s);
  EXPECT_EQ(told(), verified);
  EXPECT_FALSE(registration.stop.is_raised());

  // The first outage has used up part of the time, so the expiry is set to 300 s from now again.
  change_state(let_expire_in_five_minutes);
  EXPECT_GT(renew_without_service(1000), 290s);
  EXPECT_EQ(told(), "error: Identity request was denied (HTTP 503)");
  EXPECT_TRUE(registration.stop.is_raised());
}

// An empty list from the users table means that the person has no access. Two such answers are
// taken for a mistake, but when they go on, the sign-in ends after about a minute, whether or not
// the person stays signed in.
TEST_F(StaySignedIn, nobody_goes_on_for_long_without_access) {
  const std::pair<const char*, const char*> people[] = {
      {"ada@example.com", "error: This account has no current Zelto authorization"},
      {"max@example.com",
       "error: This Zelto ID does not have a verified Remote account. Verify your email with Zelto ID or contact your "
       "company administrator."}};
  const Uuid phone = *Uuid::parse("f0000000-0000-4000-8000-000000000001");
  const auto withdraw_access = [&](int times) {
    services_.control("fault", json::object({{"path", "/rest/v1/users"}, {"body", "[]"}, {"times", times}}));
  };
  for (const auto& [email, expected] : people) {
    for (const bool stays : {false, true}) {
      sign_in(email);
      // For people without a second factor this fails, and failure_of keeps that from ending the
      // test.
      run(failure_of(verify_mfa(account_, phone, SecretText("246810"))));  // for those who have one
      run(set_stay_signed_in(account_, stays));
      withdraw_access(2);
      renew();
      EXPECT_EQ(told(), verified) << "it was a mistake";

      withdraw_access(1000);
      const Duration passed = renew();
      EXPECT_GT(passed, 55s);
      EXPECT_LT(passed, 95s);
      EXPECT_EQ(told(), expected);
      // While the error stands, no authorization may be handed out, even though the sign-in may
      // yet recover.
      EXPECT_THROW(run(current_account_authorization(account_)), EngineError);
      services_.control("mend");
      // Only people who stay signed in keep their token on the disk, and only they are expected
      // back once the service is mended.
      EXPECT_EQ(saved() != "nothing", stays);
      if (stays) {
        EXPECT_LT(pass_time_until([&] { return told() == verified; }), 35s);
      }
      run(sign_out(account_));
    }
  }
}

// A refused lookup could lead to the other workspace or to a question for the second factor. A
// renewal must do neither: one refusal is tried again, and lasting refusals end in an error after
// more than 55 s.
TEST_F(StaySignedIn, outlasts_a_mistake_also_where_there_is_another_way_in) {
  const char* const max_with_second_factor =
      R"({"id":"a0000000-0000-4000-8000-000000000002","factors":[{"id":"f0000000-0000-4000-8000-000000000001",)"
      R"("factor_type":"totp","status":"verified"}]})";
  const struct {
    const char* email;
    bool prefers_personal;
    const char* refused;
    int status;
  } cases[] = {
      {"max@example.com", false, "/rest/v1/users", 403},
      {"eva@example.com", false, "/rest/v1/users", 403},
      {"eva@example.com", true, "/rest/v1/rpc/remote_personal_account", 404},
  };
  // The service reports a verified factor throughout the test, so that asking for it would be a
  // possible way out.
  services_.control("fault",
                    json::object({{"path", "/auth/v1/user"}, {"body", max_with_second_factor}, {"times", 10'000}}));
  for (const auto& [email, prefers_personal, refused, code] : cases) {
    sign_in(email);
    run(switch_account_workspace(account_, prefers_personal));
    const auto refuse = [&](int times) {
      services_.control("fault", json::object({{"path", refused}, {"status", code}, {"times", times}}));
    };
    refuse(1);
    renew();
    EXPECT_EQ(told(), verified) << email;
    refuse(1000);
    EXPECT_GT(renew(), 55s) << email;
    EXPECT_EQ(told(), "error: Account authorization changed; sign in again") << email;
    services_.control("mend");
    run(sign_out(account_));
  }
}

/// People can add one on the web while the application does not run.
TEST_F(StaySignedIn, asks_only_once_for_a_new_second_factor) {
  sign_in("pia@example.com");
  shut_down();
  // The account is removed and added again under the same email, now with a verified factor, which
  // is how the change looks to the next start.
  services_.control("remove",
                    json::object({{"table", "accounts"}, {"row", json::object({{"email", "pia@example.com"}})}}));
  services_.control("add", json::read<json::Value>(R"({"table":"accounts","rows":[
      {"id":"a0000000-0000-4000-8000-000000000003","email":"pia@example.com","factors":[
        {"id":"f0000000-0000-4000-8000-000000000001","factor_type":"totp","status":"verified"}]}]})"));
  start();
  settle();
  EXPECT_EQ(status().phase, Phase::mfa_required);
  const Uuid phone = *Uuid::parse("f0000000-0000-4000-8000-000000000001");
  EXPECT_EQ(tell(verify_mfa(account_, phone, SecretText("246810"))), "done");
  EXPECT_EQ(told(), verified);
  // One answered code has to hold for a renewal and for another start.
  renew();
  EXPECT_EQ(told(), verified);
  shut_down();
  start();
  settle();
  EXPECT_EQ(told(), verified);
}

// A start that gave up with a message goes on trying in the background. After 30 minutes without a
// service the person is still signed in within 35 s of its return and has nothing to do for it.
TEST_F(StaySignedIn, a_start_waits_as_long_as_it_takes_for_the_service) {
  sign_in("max@example.com");
  shut_down();
  services_.control("fault", json::object({{"times", 1000}, {"unheard", true}, {"status", 503}}));
  start();
  pass_time(30min);
  EXPECT_EQ(told(), out_of_reach);
  services_.control("mend");
  EXPECT_LT(pass_time_until([&] { return told() == verified; }), 35s);
  // The flag shows that this came from the saved sign-in.
  EXPECT_TRUE(is_restored());
}

// The tries for the first person go on in the background when somebody else signs in or signs out.
// Either has to end them.
TEST_F(StaySignedIn, a_person_who_does_not_wait_for_the_service_signs_in_anew) {
  sign_in("max@example.com");
  services_.control("fault", json::object({{"times", 1000}, {"unheard", true}, {"status", 503}}));
  renew();
  services_.control("mend");
  sign_in("eva@example.com");
  EXPECT_EQ(told(), verified);
  const std::string token = saved();
  // Two minutes are well over the 35 s within which a waiting sign-in would have come back. An
  // unchanged token shows that no old try wrote to the disk.
  pass_time(2min);
  EXPECT_EQ(saved(), token);

  services_.control("fault", json::object({{"times", 1000}, {"unheard", true}, {"status", 503}}));
  renew();
  services_.control("mend");
  run(sign_out(account_));
  EXPECT_EQ(told(), forgotten);
  pass_time(2min);
  EXPECT_EQ(told(), forgotten);
  EXPECT_EQ(saved(), "nothing");
}

/// An application may run twice, or start while it still closes. The tokens of both come from one place.
class TwoEngines : public StaySignedIn {
protected:
  // Swaps which engine the helpers act on. The other one keeps running, along with whatever it has
  // begun.
  void change_engine() { std::swap(account_, other_); }

  std::shared_ptr<Account> other_ = new_account_state();
};

// Each exchange spends the token before it, so an engine that renewed less often holds one that is
// long spent. After two renewals here, for example, the other engine is at least two tokens behind
// and has to read the newer one from the disk.
TEST_F(TwoEngines, keep_one_sign_in_alive_together) {
  sign_in("max@example.com");
  change_engine();
  start();
  settle();
  EXPECT_EQ(told(), verified);
  // One of them may renew more often than the other.
  for (const int renewals : {2, 1, 3, 1}) {
    for (int i = 0; i < renewals; ++i) renew();
    EXPECT_EQ(told(), verified);
    change_engine();
  }
  // Both at once.
  for (int i = 0; i < 20; ++i) {
    // The first renewal is still on its way when the other engine begins its own, so the two
    // compete for the file lock.
    begin_renewal();
    change_engine();
    renew();
    EXPECT_EQ(told(), verified);
  }
  shut_down();
  change_engine();
  shut_down();
  start();
  settle();
  EXPECT_EQ(told(), verified);
}

// The delay keeps one engine in its exchange while the other starts. The starting engine must not
// send the token that is just being spent, and the closing one must save the new token before it
// goes.
TEST_F(TwoEngines, one_starts_while_the_other_still_closes) {
  sign_in("max@example.com");
  services_.requests();
  services_.spoil("/auth/v1/token", R"({"delay":300})");
  begin_renewal();
  wait_for_exchange();
  change_engine();
  start();
  change_engine();
  shut_down();
  change_engine();
  settle();
  EXPECT_EQ(told(), verified);
}

// When the first engine renews, it finds a token of another person on the disk. It saves the
// renewed token for her, gives up the place and goes on with its own token from memory, which is
// why its account is no longer remembered.
TEST_F(TwoEngines, the_place_on_the_disk_belongs_to_whoever_signed_in_last) {
  sign_in("max@example.com");
  change_engine();
  sign_in("eva@example.com");
  const Uuid eva = status().account->profile;
  change_engine();
  const Uuid max = status().account->profile;
  for (int i = 0; i < 2; ++i) {
    renew();
    EXPECT_EQ(told(), verified);
    EXPECT_EQ(status().account->profile, max);
    EXPECT_FALSE(status().account->remembered);
    change_engine();
    renew();
    EXPECT_EQ(told(), verified);
    EXPECT_EQ(status().account->profile, eva);
    change_engine();
  }
  // Neither turning the choice off nor signing out may remove the entry of the other person, and
  // the next start finds her.
  run(set_stay_signed_in(account_, false));
  run(sign_out(account_));
  shut_down();
  start();
  settle();
  EXPECT_EQ(told(), verified);
  EXPECT_EQ(status().account->profile, eva);
}

// The delay leaves time for another sign-in to reach the disk before the 401 comes. The refusal is
// for the old token only, so the starting engine has to try the newer one and must not clear the
// disk.
TEST_F(TwoEngines, a_refused_token_takes_no_newer_one_along) {
  sign_in("max@example.com");
  shut_down();
  services_.requests();
  services_.spoil("/auth/v1/token", R"({"delay":500,"unheard":true,"status":401})");
  start();
  wait_for_exchange();
  change_engine();
  sign_in("eva@example.com");
  const std::string token = saved();
  change_engine();
  settle();
  EXPECT_EQ(told(), verified);
  EXPECT_NE(saved(), "nothing");
  // A changed token shows that this engine has exchanged the newer one and saved the result.
  EXPECT_NE(saved(), token) << "taken over";
}

// An exception that is no EngineError, such as std::bad_alloc, has to come out as an ordinary
// failure with a general message.
TEST_F(StaySignedIn, a_fault_ends_one_step_and_not_the_sign_in) {
  EXPECT_EQ(tell([]() -> async::Awaitable<> {
              co_await async::sleep_for(0s);
              throw std::bad_alloc();
            }()),
            "Identity service unavailable");
  auto aborted = runtime_.spawn(failure_of(async::sleep_for(1h)));
  // An abort is different: failure_of must not turn it into a result, or an aborted task would
  // carry on.
  aborted.abort();
  EXPECT_TRUE(aborted.wait().ended_abnormally());
}

// While nothing can be written, the disk keeps a token that the first renewal has spent. The later
// ones must pass it over and use the token in memory, and the renewal after the disk has room
// again has to put a good one there for the next start.
TEST_F(StaySignedIn, survives_a_full_disk) {
  sign_in("max@example.com");
  {
    const test::FullDisk full;
    for (int renewal = 0; renewal < 3; ++renewal) {
      renew();
      EXPECT_EQ(told(), verified) << renewal;
    }
  }
  renew();
  shut_down();
  start();
  settle();
  EXPECT_EQ(told(), verified);
}

// The exchange gets no answer and holds its locks meanwhile. Turning the choice off and signing
// out must not wait for it, and together they have to take less than 5 s of real time.
TEST_F(StaySignedIn, a_silent_service_holds_nobody_up) {
  sign_in("max@example.com");
  services_.requests();
  services_.spoil("/auth/v1/token", R"({"silent":true})");
  begin_renewal();
  wait_for_exchange();
  const Instant start = SteadyClock::now();
  EXPECT_EQ(tell(set_stay_signed_in(account_, false)), "done");
  EXPECT_EQ(saved(), "nothing");
  EXPECT_EQ(tell(sign_out(account_)), "done");
  EXPECT_EQ(told(), forgotten);
  EXPECT_LT(SteadyClock::now() - start, 5s);
}

// At the highest generation both ways out fail with a message instead of wrapping around.
TEST_F(StaySignedIn, there_is_a_last_sign_in) {
  change_state([](AccountState& state) { state.generation = std::numeric_limits<std::uint64_t>::max(); });
  EXPECT_EQ(tell(sign_out(account_)), "Sign-in generation exhausted");
  EXPECT_EQ(tell(end_sign_in_for_shutdown(account_)), "Sign-in generation exhausted");
}

/// Whatever is on its way when the person signs out, nothing of it comes to rest.
TEST_F(StaySignedIn, nothing_is_written_after_a_sign_out) {
  for (int round = 0; round < 20; ++round) {
    sign_in("max@example.com");
    round % 2 == 0 ? begin_renewal() : start();
    // The pause grows from 0 to 38 ms over the rounds, so the sign-out meets the renewal or the
    // start at different points.
    std::this_thread::sleep_for(round * 2ms);
    run(sign_out(account_));
    EXPECT_EQ(saved(), "nothing") << round;
    // Gives a write that is still on its way time to show up before the second look.
    std::this_thread::sleep_for(20ms);
    EXPECT_EQ(saved(), "nothing") << round;
    EXPECT_EQ(status().phase, Phase::signed_out) << round;
  }
}

}  // namespace
}  // namespace zelto::account
