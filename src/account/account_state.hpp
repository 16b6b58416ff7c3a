#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "async/mutex.hpp"
#include "base/uuid.hpp"

namespace zelto::account {

/// Everything known about the one sign-in of an engine.
struct AccountState {
  std::string phase = "signed_out";
  std::string message = "Sign in with your Zelto account";

  /// Counts the sign-ins. A step that waited goes on only while the number is the one it began with.
  std::uint64_t generation = 0;

  std::uint64_t authorization_expiry = 0;  // seconds since 1970; so is the next
  std::uint64_t refresh_time = 0;
  std::optional<Uuid> user;
  std::uint8_t mfa_attempts = 0;

  bool prefer_personal_workspace = false;
  bool stay_signed_in = false;
  bool restore_attempted = false;
  bool restored = false;
};

/// The sign-in and the two locks that guard it. When both are needed, the gate comes first.
struct Account {
  /// Held by an operation that changes the sign-in in several steps with waits between them.
  async::AsyncMutex gate;

  /// Never held while waiting for a request or a file.
  async::Locked<AccountState> state;
};

std::shared_ptr<Account> new_account_state();

/// Ends the sign-in that is held in memory, because the application is about to quit.
async::Awaitable<> end_sign_in_for_shutdown(std::shared_ptr<Account> account);

}  // namespace zelto::account
