/*
 * Hands an address to the system's browser after parsing it and checking what it may contain. Each
 * of the three steps fails with its own sentence.
 */
#include "account/browser/system_browser.hpp"

#include "async/blocking.hpp"
#include "base/error.hpp"
#include "platform/web_page.hpp"

namespace zelto::account {

bool may_open_in_browser(const net::Url& url) {
  return url.scheme() == "https" && url.host() && url.username().empty() && url.password().empty();
}

async::Awaitable<> open_system_browser(SecretText address) {
  auto url = require(net::Url::parse(address), "Invalid browser destination");
  require(may_open_in_browser(url), "The browser destination must use HTTPS without embedded credentials");
  // Starting the browser may block, so it runs away from the executor. It gets the text of the
  // parsed address, which is the one that was checked, and not the text that came in.
  const bool is_open =
      co_await async::blocking([url = std::move(url)] { return platform::shell_open_url(url.text()); });
  require(is_open, "The system browser could not be opened");
}

}  // namespace zelto::account
