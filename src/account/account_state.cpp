#include "account/account_state.hpp"

#include <limits>

#include "base/error.hpp"

namespace zelto::account {

std::shared_ptr<Account> new_account_state() {
  return std::make_shared<Account>();
}

async::Awaitable<> end_sign_in_for_shutdown(std::shared_ptr<Account> account) {
  const auto state = co_await account->state.lock();
  require(state->generation != std::numeric_limits<std::uint64_t>::max(), "Sign-in generation exhausted");
  ++state->generation;
  state->restored = false;
  state->phase = "signed_out";
  state->message = state->stay_signed_in ? "Signed in on this computer until you sign out"
                                         : "Signed out locally; no session credentials are retained";
}

}  // namespace zelto::account
