#pragma once

#include <memory>

#include "account/account_state.hpp"
#include "platform/file_lock.hpp"

// Which sign-in lies on the disk for the next start. Whatever runs at the same time, nothing is written any more once
// the person has signed out or no longer wants to stay signed in.
namespace zelto::account {

/// The right to change the saved sign-in. Whoever has it decides by the state and then writes, deletes or leaves it. It
/// goes along with the work on the disk, which an abort of the waiting task does not stop.
struct SavedSignInTurn {
  std::shared_ptr<Account> account;
  async::AsyncMutex::Lock lock;
};

async::Awaitable<SavedSignInTurn> take_saved_sign_in_turn(std::shared_ptr<Account> account);
enum class OldSignIn { replace, keep };
async::Awaitable<> save_sign_in(SavedSignInTurn turn, SecretText refresh_token, OldSignIn old = OldSignIn::replace);
async::Awaitable<> remove_sign_in(SavedSignInTurn turn);
/// Deletes it while it is this one.
async::Awaitable<> remove_sign_in(SavedSignInTurn turn, SecretText refresh_token);

/// Saves the first refresh token of a sign-in, if it may stay. Never fails: at worst the person signs in again.
async::Awaitable<> remember_sign_in(std::shared_ptr<Account> account, std::uint64_t generation,
                                    SecretText refresh_token);

/// What an exchange leaves for the disk.
struct RenewedToken {
  std::optional<SecretText> old;  // what lay there
  SecretText token;
  platform::FileLock lock;  // against other engines, until the new one lies there
};

/// Saves it, unless something else lies there by now. With a generation only if that sign-in may stay. Never fails.
async::Awaitable<> save_renewed_token(std::shared_ptr<Account> account, std::optional<std::uint64_t> generation,
                                      RenewedToken renewed);

async::Awaitable<> set_stay_signed_in(std::shared_ptr<Account> account, bool enabled);

/// Looks for a saved sign-in, once in the life of an engine, and begins to resume it.
async::Awaitable<> restore_saved_sign_in(std::shared_ptr<Account> account);

}  // namespace zelto::account
