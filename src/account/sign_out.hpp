#pragma once

#include <memory>

#include "account/account_state.hpp"

namespace zelto::account {

/// Signs out here at once, then at the identity service as well, if that can be reached. Also gives up a sign-in that
/// has only begun.
async::Awaitable<> sign_out(std::shared_ptr<Account> account);

/// Ends the sign-in that is held in memory, because the application is about to quit. One that the person wants to keep
/// stays on the disk.
async::Awaitable<> end_sign_in_for_shutdown(std::shared_ptr<Account> account);

}  // namespace zelto::account
