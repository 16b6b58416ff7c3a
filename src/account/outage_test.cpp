/*
 * Makes single requests fail, one after the other, and checks that the account ends in a state
 * from which the person can go on. The sweep first does the work undisturbed to count its
 * requests, then repeats it for each request and each kind of fault. The check after each round
 * also has to restore the state that the next round starts from. What is saved on the disk is
 * compared with the tokens in memory, since both must agree after a fault.
 */
#include <fmt/format.h>

#include "account/sign_in_test.hpp"
#include "account/workspaces.hpp"

namespace zelto::account {
namespace {

using namespace std::chrono_literals;

/// What can happen to a request while the service has trouble.
constexpr const char* faults[] = {
    R"("unheard":true,"silent":true,"cut":true)",  // it never arrives
    R"("silent":true,"cut":true)",                 // it is carried out, but the answer is lost
    R"("unheard":true,"status":503)",
};

/// Each test lets one kind of work fail at each single request that it makes.
class Outage : public SignInTest {
protected:
  /// Does the work once in peace and then once for each of its requests and faults. `skipped` requests are not the
  /// engine's own.
  void sweep(auto work, auto check, int skipped = 0) {
    // Drops the requests of the preparation, so that the count holds only those of the work.
    services_.requests();
    work();
    const int count = static_cast<int>(services_.requests().size());
    check("in peace");
    ASSERT_GT(count, skipped);
    // With three requests, none skipped and three kinds of fault, the work runs nine more times.
    for (int request = skipped; request < count; ++request) {
      for (const char* fault : faults) {
        // The doubled braces give single ones, so request 2 with the last fault becomes
        // {"after":2,"unheard":true,"status":503}.
        const std::string about = fmt::format(R"({{"after":{},{}}})", request, fault);
        services_.control("fault", json::read<json::Value>(about));
        work();
        check(about);
        // A fault still waiting here means that the work made fewer requests than before, and the
        // round tested nothing.
        EXPECT_EQ(json::write(services_.control("mend")).view(), "0") << "not every fault happened: " << about;
        // Later rounds would start from a broken state and only repeat the failure.
        if (HasFailure()) return;
      }
    }
  }

  std::string refresh_token() {
    // Differs from the "nothing" of an empty disk, so a comparison fails when the token is missing
    // in both places.
    std::string token = "none";
    change_state([&](AccountState& state) {
      if (state.tokens) token = state.tokens->refresh_token.view();
    });
    return token;
  }

  /// As if the application was closed and opened again.
  void start_again() {
    run(end_sign_in_for_shutdown(account_));
    account_ = new_account_state();
    run(restore_saved_sign_in(account_));
    // The restoring goes on in a task of its own after the call has returned, so its end has to be
    // awaited here.
    pass_time_until([&] { return status().phase != Phase::verifying; });
  }
};

TEST_F(Outage, a_sign_in_comes_in_or_says_why_not) {
  sweep([&] { sign_in("eva@example.com"); },
        [&](const std::string& fault) {
          const SignInStatus now = status();
          EXPECT_TRUE(now.phase == Phase::authenticated || now.phase == Phase::error) << told() << fault;
          EXPECT_EQ(saved(), now.phase == Phase::authenticated ? refresh_token() : "nothing") << fault;
          // Signs out after a success as well as after an error, so that each round begins with
          // nobody signed in and nothing saved.
          run(sign_out(account_));
          EXPECT_EQ(saved(), "nothing") << fault;
        },
        1);
}

TEST_F(Outage, a_renewal_never_loses_the_sign_in) {
  sign_in("eva@example.com");
  sweep([&] { EXPECT_LT(renew(), 60s); },
        [&](const std::string& fault) {
          EXPECT_EQ(told(), "authenticated: Zelto account verified") << fault;
          EXPECT_EQ(saved(), refresh_token()) << fault;
        });
  // Equal tokens don't prove that the service still accepts them; a new start with the saved one
  // does.
  start_again();
  EXPECT_EQ(told(), "authenticated: Zelto account verified");
}

TEST_F(Outage, a_start_never_loses_the_saved_sign_in) {
  sign_in("eva@example.com");
  sweep([&] { start_again(); },
        [&](const std::string& fault) {
          EXPECT_EQ(told(), "authenticated: Zelto account verified") << fault;
          EXPECT_EQ(saved(), refresh_token()) << fault;
        });
}

TEST_F(Outage, a_failed_change_of_the_workspace_can_be_repeated) {
  sign_in("eva@example.com");
  for (const bool personal : {true, false}) {
    // The failure is swallowed here, because the work may fail; the check demands that a second
    // try succeeds.
    sweep([&] { run(failure_of(switch_account_workspace(account_, personal))); },
          [&](const std::string& fault) {
            EXPECT_EQ(status().phase, Phase::authenticated) << fault;
            EXPECT_EQ(tell(switch_account_workspace(account_, personal)), "done") << fault;
            EXPECT_EQ(status().account->personal, personal) << fault;
            // Goes back to the other workspace, so that the next round has something to change
            // again.
            EXPECT_EQ(tell(switch_account_workspace(account_, !personal)), "done") << fault;
          });
    // The sweep ends in the other workspace. This leaves the account in the one from which the
    // second pass has to switch away.
    EXPECT_EQ(tell(switch_account_workspace(account_, personal)), "done");
  }
}

TEST_F(Outage, a_sign_out_leaves_nothing) {
  sign_in("eva@example.com");
  sweep([&] { run(sign_out(account_)); },
        [&](const std::string& fault) {
          // Even when the service did carry out the request and only its answer was lost, the
          // sign-out counts as unconfirmed.
          const bool is_confirmed = fault == "in peace";
          EXPECT_EQ(told(), is_confirmed ? "signed_out: Signed out of this Zelto Remote session"
                                         : "signed_out: Signed out locally; the identity service could not confirm "
                                           "remote session revocation");
          EXPECT_EQ(saved(), "nothing") << fault;
          sign_in("eva@example.com");
        });
}

}  // namespace
}  // namespace zelto::account
