/*
 * Adds an e-mail address to a sign-in address as the login_hint parameter. The check of the hint
 * is deliberately loose, and whenever the hint or the address doesn't fit, the address comes back
 * exactly as it was given.
 */
#include "account/login_hint.hpp"

#include "base/text.hpp"
#include "net/url.hpp"

namespace zelto::account {
namespace {

bool is_like_email(std::string_view text) {
  constexpr std::size_t longest = 254;
  if (text.size() > longest || text.find('@') == std::string_view::npos) return false;
  // Each call takes one character off the front, which ends the loop.
  while (!text.empty()) {
    if (is_white_space(take_character(text))) return false;
  }
  return true;
}

}  // namespace

SecretText add_login_hint(std::string_view address, std::optional<std::string_view> hint) {
  // A missing hint becomes an empty text, which has no @ and is therefore not added.
  const std::string_view email = trim(hint.value_or(""));
  const auto url = net::Url::parse(address);
  if (!url || !is_like_email(email)) return SecretText(address);
  return SecretText(url->with_query({{"login_hint", email}}).text());
}

}  // namespace zelto::account
