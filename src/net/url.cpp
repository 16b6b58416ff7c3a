/*
 * Reads addresses into one normalized text and remembers where its parts lie. Parsing cleans the
 * input, then appends scheme, authority, path, query and fragment in that order, each step noting
 * offsets into what is written so far. resolve and with_query do not edit parts: they put together
 * a new text from a piece of the old one and parse it again, so that every result went through the
 * same rules. Schemes with a default port get the browsers' rules for the web, the others looser
 * ones.
 */
#include "net/url.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <boost/asio/ip/address.hpp>
#include <vector>

#include "base/text.hpp"
#include "net/percent.hpp"
#include "net/url_host.hpp"

namespace zelto::net {
namespace {

// None of these sets holds "%", so an escape that is already there stays as it is and a second
// parse changes nothing.
constexpr std::string_view reserved_in_fragments = " \"<>`";
constexpr std::string_view reserved_in_queries = " \"#<>";
constexpr std::string_view reserved_in_web_queries = " \"#<>'";
constexpr std::string_view reserved_in_paths = " \"#<>?^`{}";
constexpr std::string_view reserved_in_credentials = " \"#<>?^`{}/:;=@[\\]|";

std::optional<std::uint16_t> default_port(std::string_view scheme) {
  if (scheme == "http" || scheme == "ws") return 80;
  if (scheme == "https" || scheme == "wss") return 443;
  return std::nullopt;
}

/// Without the blanks and control characters at both ends, and without line breaks and tabs anywhere.
SecretText clean(std::string_view text) {
  // Unsigned, because a byte of UTF-8 such as 0xC3 may be negative as a char and would pass for a
  // blank.
  const auto is_blank = [](char c) { return static_cast<unsigned char>(c) <= 0x20; };
  while (!text.empty() && is_blank(text.front())) text.remove_prefix(1);
  while (!text.empty() && is_blank(text.back())) text.remove_suffix(1);
  SecretText cleaned;
  cleaned.reserve(text.size());
  for (const char c : text) {
    if (c != '\t' && c != '\n' && c != '\r') cleaned.push_back(c);
  }
  return cleaned;
}

constexpr bool is_ascii_letter(char c) {
  return to_ascii_lower(c) >= 'a' && to_ascii_lower(c) <= 'z';
}

/// The length of the scheme at the front, or 0 when there is none.
std::size_t scheme_length(std::string_view text) {
  if (text.empty() || !is_ascii_letter(text.front())) return 0;
  const auto end = std::find_if_not(text.begin(), text.end(), [](char c) {
    return is_ascii_letter(c) || is_ascii_digit(c) || c == '+' || c == '-' || c == '.';
  });
  return end != text.end() && *end == ':' ? static_cast<std::size_t>(end - text.begin()) : 0;
}

std::string_view slashes_of(bool is_web) {
  return is_web ? "/\\" : "/";
}

bool is_slash(char c, bool is_web) {
  return slashes_of(is_web).find(c) != std::string_view::npos;
}

/// Cuts off what follows the first `mark`.
std::optional<std::string_view> take_tail(std::string_view& text, char mark) {
  // Without the mark, `text` stays whole.
  const std::size_t at = text.find(mark);
  if (at == std::string_view::npos) return std::nullopt;
  const std::string_view tail = text.substr(at + 1);
  text = text.substr(0, at);
  return tail;
}

/// How many dots a path segment stands for when it is "." or "..", which may be written as "%2e"; else 0.
int dots(std::string_view segment) {
  int count = 0;
  while (!segment.empty()) {
    // One character for ".", three for "%2e": ".%2E" gives 2. The prefix of three is removed after
    // a full match, so it cannot reach beyond the end.
    const std::size_t length = segment.front() == '.' ? 1 : 3;
    if (length == 3 && !equal_ignoring_ascii_case(segment.substr(0, 3), "%2e")) return 0;
    segment.remove_prefix(length);
    // "..." is an ordinary name.
    if (++count > 2) return 0;
  }
  return count;
}

}  // namespace

// Reads the scheme from text_, so it holds from the moment parse_clean has written that.
bool Url::is_web() const {
  return default_port(scheme()).has_value();
}

// Gives offsets rather than a view, because text_ still grows and may move.
Url::Part Url::add(std::string_view text, std::string_view reserved) {
  const std::size_t begin = text_.size();
  append_percent_encoded(text_, text, reserved);
  return {begin, text_.size()};
}

std::optional<Url> Url::parse(std::string_view text) {
  return parse_clean(clean(text));
}

// Expects text that went through clean, or that was put together from such text.
std::optional<Url> Url::parse_clean(std::string_view text) {
  Url url;
  url.scheme_length_ = scheme_length(text);
  if (url.scheme_length_ == 0) return std::nullopt;
  // One more than the length: the colon is copied as well.
  for (const char c : text.substr(0, url.scheme_length_ + 1)) url.text_.push_back(to_ascii_lower(c));
  text.remove_prefix(url.scheme_length_ + 1);

  const bool is_web = url.is_web();
  // The fragment goes first, since a "?" behind "#" belongs to it: "a#b?c" has the fragment "b?c"
  // and no query.
  const auto fragment = take_tail(text, '#');
  const auto query = take_tail(text, '?');
  if (is_web || text.starts_with("//")) {
    text.remove_prefix(is_web ? std::min(text.find_first_not_of(slashes_of(true)), text.size()) : 2);
    const std::string_view authority = text.substr(0, text.find_first_of(slashes_of(is_web)));
    if (!url.add_authority(authority)) return std::nullopt;
    text.remove_prefix(authority.size());
  }
  if (url.host_ || text.starts_with('/')) {
    url.add_path(text);
  } else {
    // An opaque path, as in "mailto:somebody": dots and slashes mean nothing in it.
    url.path_ = url.add(text, "");
  }
  if (query) {
    url.text_.push_back('?');
    url.query_ = url.add(*query, is_web ? reserved_in_web_queries : reserved_in_queries);
  }
  if (fragment) {
    url.text_.push_back('#');
    url.fragment_ = url.add(*fragment, reserved_in_fragments);
  }
  return url;
}

bool Url::add_authority(std::string_view text) {
  const bool is_web = this->is_web();
  text_ += "//";
  // The last "@" ends the credentials: "a@b@host" has the user "a@b", written as "a%40b".
  if (const std::size_t at = text.rfind('@'); at != std::string_view::npos) {
    std::string_view username = text.substr(0, at);
    const std::string_view password = take_tail(username, ':').value_or("");
    text.remove_prefix(at + 1);
    if (text.empty()) return false;
    username_ = add(username, reserved_in_credentials);
    if (!password.empty()) {
      text_.push_back(':');
      password_ = add(password, reserved_in_credentials);
    }
    if (!username.empty() || !password.empty()) text_.push_back('@');
  }

  // In brackets, colons belong to the IPv6 address, so the search for the port starts at "]". If
  // that is missing, no port is found and the whole text is refused as a host.
  const std::size_t bracket = text.starts_with('[') ? text.find(']') : 0;
  const std::size_t colon = text.find(':', std::min(bracket, text.size()));
  const std::string_view host = text.substr(0, colon);
  if (host.empty() && (is_web || colon != std::string_view::npos)) return false;
  const auto normal = is_web ? normal_host(host) : opaque_host(host);
  if (!normal) return false;
  host_ = Part{text_.size(), text_.size() + normal->size()};
  text_ += *normal;

  if (colon == std::string_view::npos) return true;
  unsigned port = 0;
  for (const char c : text.substr(colon + 1)) {
    if (!is_ascii_digit(c)) return false;
    port = port * 10 + static_cast<unsigned>(c - '0');
    // Checked after every digit, so the number stays below 655360 and cannot overflow, however
    // long the text is.
    if (port > 0xffff) return false;
  }
  if (colon + 1 < text.size() && port != default_port(scheme())) {
    port_ = static_cast<std::uint16_t>(port);
    text_ += fmt::format(":{}", port);
  }
  return true;
}

// `text` is empty or begins with a slash. "/a/./b/../c/.." collects a, then a and b, back to a, a
// and c, and back to a; the dots at the end add an empty segment, which gives "/a/".
void Url::add_path(std::string_view text) {
  const bool is_web = this->is_web();
  std::vector<std::string_view> segments;
  while (!text.empty()) {
    text.remove_prefix(1);
    const std::string_view segment = text.substr(0, text.find_first_of(slashes_of(is_web)));
    text.remove_prefix(segment.size());
    const int dot_count = dots(segment);
    // At the root there is nothing to drop, so ".." has no effect.
    if (dot_count == 2 && !segments.empty()) segments.pop_back();
    if (dot_count == 0) {
      segments.push_back(segment);
    } else if (text.empty()) {
      segments.push_back("");
    }
  }
  if (is_web && segments.empty()) segments.push_back("");
  // Keeps a path that begins with "//" from being taken for a host.
  if (!host_ && segments.size() > 1 && segments.front().empty()) text_ += "/.";
  // Behind the "/." that may have been written, so path() of "app:/.//a" is "//a".
  path_.begin = text_.size();
  for (const std::string_view segment : segments) {
    text_.push_back('/');
    add(segment, reserved_in_paths);
  }
  path_.end = text_.size();
}

std::optional<Url> Url::resolve(std::string_view reference) const {
  // Has to outlive `rest`, which points into it.
  const SecretText cleaned = clean(reference);
  std::string_view rest = cleaned;
  const bool is_web = this->is_web();
  if (const std::size_t length = scheme_length(rest)) {
    // "https:page" means a page beside this one.
    if (!is_web || !equal_ignoring_ascii_case(rest.substr(0, length), scheme())) return parse_clean(rest);
    rest.remove_prefix(length + 1);
  }
  const auto is_slash_at = [&](std::size_t i) { return i < rest.size() && is_slash(rest[i], is_web); };
  // There is no folder to start from in "mailto:a"; a new fragment is all it can take.
  const bool has_opaque_path = !host_ && !path().starts_with('/');
  if (has_opaque_path && !rest.starts_with('#')) return std::nullopt;

  // How much of this address stays in front of the reference. The start of the path fits a
  // reference with a single slash.
  std::size_t kept = path_.begin;
  bool needs_slash = false;
  if (is_slash_at(0) && is_slash_at(1)) {
    kept = scheme_length_ + 1;
  } else if (rest.empty() || rest.starts_with('#')) {
    kept = query_ ? query_->end : path_.end;
  } else if (rest.starts_with('?')) {
    kept = path_.end;
  } else if (!is_slash_at(0)) {
    kept = path_.begin + path().rfind('/') + 1;
    needs_slash = path().empty();
  }
  SecretText whole(text().substr(0, kept));
  if (needs_slash) whole.push_back('/');
  whole += rest;
  return parse_clean(whole);
}

Url Url::with_query(const FormFields& fields) const {
  SecretText whole(text().substr(0, path_.end));
  whole.push_back('?');
  // After a bare "?" no "&" is needed.
  if (query_ && !query()->empty()) {
    whole += *query();
    if (!fields.empty()) whole.push_back('&');
  }
  whole += form_encode(fields);
  if (fragment_) {
    whole.push_back('#');
    whole += *fragment();
  }
  // Not checked for failure: scheme and host are copied from an address that has been parsed
  // before.
  return *parse_clean(whole);
}

std::string_view Url::host_name() const {
  const std::string_view name = host().value_or("");
  return name.starts_with('[') ? name.substr(1, name.size() - 2) : name;
}

bool Url::is_loopback() const {
  boost::system::error_code is_name;
  const auto address = boost::asio::ip::make_address(host_name(), is_name);
  return is_name ? host_name() == "localhost" || host_name().ends_with(".localhost") : address.is_loopback();
}

// 0 stands for a scheme without a known port, but may also be a port that was given as 0.
std::uint16_t Url::port_or_default() const {
  return port_ ? *port_ : default_port(scheme()).value_or(0);
}

std::string_view Url::target() const {
  // Path and query are neighbours in the text, so one range covers both and the "?" between them.
  return part(Part{path_.begin, query_ ? query_->end : path_.end});
}

}  // namespace zelto::net
