/*
 * Reads the address by which the system starts or calls the application after a sign-in. It must
 * be the application's own address, carry one state that is not empty and at most one code;
 * everything else is refused with one sentence. Whether the state fits the current attempt is left
 * to the caller.
 */
#include "account/browser/sign_in_answer.hpp"

#include "account/browser/callback_request.hpp"
#include "base/deployment.hpp"
#include "base/error.hpp"
#include "base/readable_text.hpp"
#include "base/text.hpp"
#include "net/url.hpp"

namespace zelto::account {
namespace {

using Pairs = std::vector<std::pair<SecretText, SecretText>>;

bool is_for_us(const net::Url& url) {
  const auto ours = net::Url::parse(app_callback_address());
  return ours && url.scheme() == ours->scheme() && url.host() == ours->host() && url.path() == ours->path() &&
         !url.port();
}

/// Services answer in the query or in the fragment.
Pairs read_pairs(const net::Url& url) {
  // Both parts end in one list, so a name that stands once in each counts as given twice.
  Pairs pairs = net::form_decode(url.query().value_or(""));
  for (auto& pair : net::form_decode(url.fragment().value_or(""))) pairs.push_back(std::move(pair));
  return pairs;
}

/// At most one value may have that name.
std::optional<SecretText> find_only(const Pairs& pairs, std::string_view wanted, std::string_view sentence) {
  std::optional<SecretText> found;
  for (const auto& [name, value] : pairs) {
    if (name != wanted) continue;
    require(!found, sentence);
    found = value;
  }
  return found;
}

std::string find_error(const Pairs& pairs) {
  // The outer loop goes by preference and not by position: a description is taken even if the
  // short error stands before it.
  for (const std::string_view wanted : {"error_description", "error"}) {
    for (const auto& [name, value] : pairs) {
      if (name == wanted) return readable_text(value, 300);
    }
  }
  return "";
}

}  // namespace

std::string app_callback_address() {
  return deployment().sign_in_scheme + "://auth/callback";
}

SignInAnswer parse_app_sign_in_answer(std::string_view address) {
  constexpr std::string_view sentence = "This is not a Zelto Remote sign-in answer";
  constexpr std::size_t longest = 8192;
  // Checked before parsing, so an overlong address costs no work.
  require(address.size() <= longest, sentence);
  const auto url = net::Url::parse(address);
  require(url && is_for_us(*url), sentence);

  const Pairs pairs = read_pairs(*url);
  // The state must be there, but the code may be missing, as it is when the service reports an
  // error.
  SignInAnswer answer{.state = require(find_only(pairs, "state", sentence), sentence),
                      .code = find_only(pairs, "code", sentence),
                      .error = find_error(pairs)};
  require(!answer.state.empty() && (!answer.code || is_sign_in_code(*answer.code)), sentence);
  return answer;
}

}  // namespace zelto::account
