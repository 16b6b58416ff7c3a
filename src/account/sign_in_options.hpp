#pragma once

#include "async/awaitable.hpp"
#include "base/json.hpp"

namespace zelto::account {

/// How the person of that e-mail address can sign in, and to which company; null when the data service does not know
/// the address.
async::Awaitable<json::Value> fetch_sign_in_options(SecretText identifier);

}  // namespace zelto::account
