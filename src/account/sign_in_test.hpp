#pragma once

#include <gtest/gtest.h>

#include <thread>

#include "account/account_status.hpp"
#include "account/browser/browser_sign_in.hpp"
#include "account/failure_of.hpp"
#include "account/remembered_sign_in.hpp"
#include "account/saved_sign_in.hpp"
#include "account/sign_out.hpp"
#include "async/runtime.hpp"
#include "support/eventually.hpp"
#include "support/local_services.hpp"
#include "support/test_home.hpp"

namespace zelto::account {

/// An engine's account, people who sign in to it, and the services that know them.
class SignInTest : public test::TestHome {
protected:
  ~SignInTest() override { wait_for_disk(); }

  template <class T>
  T run(async::Awaitable<T> body) {
    return runtime_.spawn(std::move(body)).wait().value();
  }

  /// "done", or the sentence of the failure.
  std::string tell(async::Awaitable<> step) {
    return run(failure_of(std::move(step))).value_or(EngineError("done")).what();
  }

  SignInStatus status() { return run(read_account_status(account_)); }

  /// In the words of the application: "authenticated: Zelto account verified".
  std::string told() {
    const SignInStatus now = status();
    return std::string(json::word_of(now.phase)) + ": " + now.message;
  }

  void change_state(auto change) {
    run([](std::shared_ptr<Account> account, auto change) -> async::Awaitable<> {
      change(*co_await account->state.lock());
    }(account_, change));
  }

  /// Begins a sign-in and gives the address for the browser.
  std::string begin(std::optional<SecretText> provider = {}, std::optional<SecretText> app_callback = {}) {
    return std::string(run(start_browser_sign_in(account_, std::move(provider), std::move(app_callback))).view());
  }

  /// What a person gets to see who opens the address and signs in.
  json::Value browse(const std::string& address) {
    return services_.control("browse", json::object({{"address", address}}));
  }

  /// Waits for the end of what happens by itself.
  void settle() {
    const auto is_settled = [&] {
      const Phase phase = status().phase;
      return phase != Phase::starting && phase != Phase::waiting_browser && phase != Phase::verifying;
    };
    test::eventually(is_settled, std::chrono::seconds(60));
    wait_for_disk();
  }

  void wait_for_disk() {
    run(account_->handover.lock());
    run(account_->saved_sign_in.lock());
  }

  /// Lets the time run, without its waits, until something is the case. Gives how long that took.
  Duration pass_time_until(auto is_so) {
    Duration passed{};
    const Instant patience = SteadyClock::now() + std::chrono::seconds(60);
    while (!is_so() && SteadyClock::now() < patience) {
      passed += account_->clock.skip_to_next_alarm().value_or(Duration());
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return passed;
  }

  void pass_time(Duration duration) {
    const BootInstant end = account_->clock.now() + duration;
    pass_time_until([&] {
      const bool is_over = account_->clock.now() >= end;
      if (!is_over) account_->clock.skip(std::chrono::seconds(1));
      return is_over;
    });
  }

  void begin_renewal() {
    change_state([](AccountState& state) { state.refresh_time = 0; });
    account_->clock.skip(std::chrono::seconds(1));
  }

  /// Gives how long the engine had to try.
  Duration renew() {
    begin_renewal();
    return pass_time_until([&] {
      bool is_over = false;
      change_state([&](AccountState& state) { is_over = state.refresh_time != 0 || state.phase == Phase::error; });
      return is_over;
    });
  }

  void sign_in(std::string_view email) {
    browse(begin() + "&login_hint=" + std::string(email));
    settle();
  }

  static std::string saved() { return std::string(load_saved_session().value_or(SecretText("nothing")).view()); }

  test::LocalServices services_;
  async::Runtime runtime_{{"test", 4}};
  std::shared_ptr<Account> account_ = new_account_state();
};

}  // namespace zelto::account
