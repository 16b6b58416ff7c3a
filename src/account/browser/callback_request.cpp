/*
 * Decides whether the bytes that a browser sent to the loopback port are the expected callback,
 * and takes the code out of them. The request is cut line by line with views into the caller's
 * buffer, so nothing is copied until the address is put together. Each check can only refuse, and
 * the caller does not learn which one did.
 */
#include "account/browser/callback_request.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.hpp"
#include "net/url.hpp"

namespace zelto::account {
namespace {

/// Cuts off what stands before the next mark, and the mark itself.
std::string_view take_before(std::string_view& text, std::string_view mark) {
  // Without the mark everything is taken and nothing remains, which is what ends the loops below.
  const std::size_t at = text.find(mark);
  const std::string_view taken = text.substr(0, at);
  text.remove_prefix(at == std::string_view::npos ? text.size() : at + mark.size());
  return taken;
}

/// Whether all is text but the cookies: those are of other programs that the browser met at 127.0.0.1, at any port.
bool is_text(std::string_view request) {
  while (!request.empty()) {
    const std::string_view line = take_before(request, "\r\n");
    std::string_view rest = line;
    // Cuts a second view, because the check after it needs the whole line.
    const bool is_cookie = equal_ignoring_ascii_case(take_before(rest, ":"), "cookie");
    if (!is_cookie && !is_valid_utf8(line)) return false;
  }
  return true;
}

/// The target of a request line for the callback.
std::optional<std::string_view> callback_target(std::string_view line) {
  const std::string_view method = take_before(line, " ");
  const std::string_view target = take_before(line, " ");
  // After two cuts the rest must be the version alone. In "GET  /auth/callback?x HTTP/1.1" the
  // second space makes the target empty and leaves the path in the rest, so it is refused.
  if (method != "GET" || (line != "HTTP/1.1" && line != "HTTP/1.0")) return std::nullopt;
  if (!target.starts_with("/auth/callback?")) return std::nullopt;
  return target;
}

/// Exactly one header line names the host, and it is ours.
bool names_our_host(std::string_view headers, std::uint16_t port) {
  int count = 0;
  while (!headers.empty()) {
    std::string_view line = take_before(headers, "\r\n");
    const bool has_value = line.find(':') != std::string_view::npos;
    // Lines without a colon are skipped, among them the empty one after the headers. "Host :" is
    // not the name either, as the space before the colon stays in it.
    if (!has_value || !equal_ignoring_ascii_case(take_before(line, ":"), "host")) continue;
    const std::string_view host = trim(line);
    if (host != fmt::format("127.0.0.1:{}", port) &&
        !equal_ignoring_ascii_case(host, fmt::format("localhost:{}", port))) {
      return false;
    }
    ++count;
  }
  return count == 1;
}

}  // namespace

bool is_sign_in_code(std::string_view text) {
  // Counted in bytes: 2048 pass, 2049 do not.
  constexpr std::size_t longest = 2048;
  if (text.empty() || text.size() > longest) return false;
  while (!text.empty()) {
    if (is_control(take_character(text))) return false;
  }
  return true;
}

std::optional<SecretText> parse_loopback_callback_request(std::string_view request, std::uint16_t port,
                                                          std::string_view state) {
  if (!is_text(request)) return std::nullopt;
  const auto target = callback_target(take_before(request, "\r\n"));
  if (!target || !names_our_host(request, port)) return std::nullopt;

  // The target is only a path and a query, so it is completed to a full address for the parser.
  // The path is compared again, now as the parser understands it.
  SecretText address(fmt::format("http://127.0.0.1:{}", port));
  address += *target;
  const auto url = net::Url::parse(address);
  if (!url || url->path() != "/auth/callback") return std::nullopt;

  std::optional<SecretText> code;
  int states = 0;
  int codes = 0;
  for (auto& [name, value] : net::form_decode(url->query().value_or(""))) {
    if (name == "state") {
      // One wrong state refuses the request, even beside a right one. Right ones are counted, so
      // "state=S&state=S" fails below.
      if (value != state) return std::nullopt;
      ++states;
    } else if (name == "code") {
      code = std::move(value);
      ++codes;
    }
  }
  // The counts come first: only with exactly one code is there a value to look at. Other names,
  // such as "x=1", do no harm.
  if (states != 1 || codes != 1 || !is_sign_in_code(*code)) return std::nullopt;
  return code;
}

}  // namespace zelto::account
