#pragma once

#include <memory>

#include "account/account_state.hpp"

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
async::Awaitable<> save_sign_in(SavedSignInTurn turn, SecretText refresh_token);
async::Awaitable<> remove_sign_in(SavedSignInTurn turn);

/// Saves the newest refresh token of a sign-in, if it may stay. Never fails: at worst the person signs in again.
async::Awaitable<> remember_sign_in(std::shared_ptr<Account> account, std::uint64_t generation,
                                    SecretText refresh_token);

async::Awaitable<> set_stay_signed_in(std::shared_ptr<Account> account, bool enabled);

/// Looks for a saved sign-in, once in the life of an engine, and begins to resume it.
async::Awaitable<> restore_saved_sign_in(std::shared_ptr<Account> account);

}  // namespace zelto::account
