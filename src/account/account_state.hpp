#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "account/account_status.hpp"
#include "account/identity_service.hpp"
#include "account/protected_operation.hpp"
#include "async/clock.hpp"
#include "async/mutex.hpp"
#include "async/one_shot.hpp"
#include "async/task.hpp"
#include "backend/staff_identity.hpp"

namespace zelto::account {

/// A sign-in whose code the application will bring.
struct PendingAppCallback {
  SecretText state;
  async::Reply<SecretText> code;
};

/// Everything known about the one sign-in of an engine.
struct AccountState {
  Phase phase = Phase::signed_out;
  std::string message = "Sign in with your Zelto account";
  std::vector<backend::Factor> factors;   // while one of them has to be confirmed
  std::optional<AccountSummary> account;  // while somebody is signed in

  /// Counts the sign-ins. A step that waited goes on only while the number is the one it began with.
  std::uint64_t generation = 0;

  /// What completes the sign-in and then keeps it alive. The second one lives as long as it does the latter.
  async::Task<> task;
  std::weak_ptr<const void> keep_alive;
  std::optional<PendingAppCallback> pending_callback;

  std::shared_ptr<const IdentityService> service;
  std::optional<backend::Tokens> tokens;
  std::optional<Uuid> user;                             // of the identity service
  std::optional<backend::StaffIdentity> authorization;  // none while the workspace changes
  std::uint64_t authorization_expiry = 0;               // seconds since 1970; so is the next
  std::uint64_t refresh_time = 0;
  std::uint8_t mfa_attempts = 0;
  ProtectedOperations operations;

  bool prefer_personal_workspace = false;
  /// The sign-in that may leave its token on the disk; none when the person does not want to stay signed in. A shutdown
  /// outdates the sign-in, but not this.
  std::optional<std::uint64_t> remembered_generation;
  /// The sign-in whose token has reached the disk. From then on only its exchange changes what lies there.
  std::optional<std::uint64_t> saved_generation;
  /// What lies there is the sign-in of another person, who came later and through another engine.
  bool place_is_taken = false;
  /// What lay there at the last exchange. It still does when the disk did not take the new token.
  std::optional<SecretText> worthless_token;
  bool restore_attempted = false;
  bool restored = false;

  void check_generation(std::uint64_t begun_with) const {
    require(generation == begun_with, "Sign-in was cancelled", Cause::overtaken);
  }

  bool stays_signed_in() const { return remembered_generation.has_value(); }

  /// Somebody is signed in, though the phase may tell that the identity service is out of reach.
  bool has_person() const { return tokens && (phase == Phase::authenticated || phase == Phase::error); }
};

/// The sign-in and the locks that guard it. Whoever needs several takes them in this order.
struct Account {
  async::Clock clock;

  /// Held by an operation that changes the sign-in in several steps with waits between them.
  async::AsyncMutex gate;

  /// Held while a new refresh token is on its way from the service to the disk. A shutdown waits for it.
  async::AsyncMutex handover;

  /// Held around every change of the saved sign-in, together with the look whether it is still wanted.
  async::AsyncMutex saved_sign_in;

  /// Never held while waiting for a request, a time or a file.
  async::Locked<AccountState> state;
};

std::shared_ptr<Account> new_account_state();

/// Seconds since 1970.
std::uint64_t account_unix_time_now(const async::Clock& clock);

/// What a step takes along when it leaves the state to ask a service.
struct SignIn {
  std::shared_ptr<const IdentityService> service;
  std::uint64_t generation = 0;
  backend::Tokens tokens;
  std::optional<Uuid> user;  // none before the first answer tells it
};

SignIn current_sign_in(const AccountState& state);

/// Cancels what is done for the person and forgets who it is. Phase and message are left to the caller.
void revoke_account_operations(AccountState& state);

/// Ends the sign-in with the sentence, unless it is another one by now.
async::Awaitable<> fail_sign_in_attempt(std::shared_ptr<Account> account, std::uint64_t generation,
                                        std::string message);

}  // namespace zelto::account
