#pragma once

#include "async/awaitable.hpp"
#include "base/secret.hpp"
#include "net/url.hpp"

namespace zelto::account {

/// Only HTTPS, and no address that carries a name or a password.
bool may_open_in_browser(const net::Url& url);

/// Opens a page in the person's browser.
async::Awaitable<> open_system_browser(SecretText address);

}  // namespace zelto::account
