/*
 * Brings hosts into one normal form. Both entry points send text in brackets to the IPv6 code.
 * normal_host then decodes, checks and lowers the rest and takes it for an IPv4 address when its
 * last label is a number; opaque_host keeps the spelling and only encodes. The number helpers
 * expect lower case, which normal_host has seen to.
 */
#include "net/url_host.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <boost/asio/ip/address_v6.hpp>
#include <cstdint>
#include <string>
#include <vector>

#include "base/text.hpp"
#include "net/percent.hpp"

namespace zelto::net {
namespace {

// The length is given because the first character is a zero, where a string would end.
constexpr std::string_view forbidden_in_hosts("\0\t\n\r #/:<>?@[\\]^|", 17);

/// One part of an IPv4 address: decimal, hexadecimal after "0x" or octal after "0". Saturates beyond 32 bits.
std::optional<std::uint64_t> ipv4_number(std::string_view text) {
  if (text.empty()) return std::nullopt;
  unsigned base = 10;
  if (text.starts_with("0x")) {
    base = 16;
    // "0x" alone is the number 0.
    text.remove_prefix(2);
  } else if (text.size() > 1 && text.front() == '0') {
    base = 8;
    text.remove_prefix(1);
  }
  std::uint64_t value = 0;
  for (const char c : text) {
    // Any other character becomes `base`, which the check below refuses, as it does an 8 in an
    // octal number.
    const unsigned digit = is_ascii_digit(c)      ? static_cast<unsigned>(c - '0')
                           : c >= 'a' && c <= 'f' ? static_cast<unsigned>(c - 'a' + 10)
                                                  : base;
    if (digit >= base) return std::nullopt;
    // The cap keeps the next step far from 64-bit overflow. It still reaches every limit in
    // normal_ipv4, so capped numbers are refused there.
    value = std::min<std::uint64_t>(value * base + digit, std::uint64_t{1} << 32);
  }
  return value;
}

/// The parts between the dots, without the empty one after a dot at the end.
std::vector<std::string_view> labels(std::string_view host) {
  if (host.size() > 1 && host.ends_with('.')) host.remove_suffix(1);
  std::vector<std::string_view> parts;
  for (;;) {
    const std::size_t dot = host.find('.');
    parts.push_back(host.substr(0, dot));
    if (dot == std::string_view::npos) return parts;
    host.remove_prefix(dot + 1);
  }
}

/// A name whose last part is a number must be an IPv4 address.
bool ends_in_number(std::string_view last) {
  // The first test catches "09", which is no octal number: "host.09" has to fail as an address
  // instead of passing as a name.
  return !last.empty() && (std::all_of(last.begin(), last.end(), is_ascii_digit) || ipv4_number(last));
}

// "0x7f.1": 127 moves up 24 bits, and the last number, 1, may use the other three bytes, below
// 2^24. That gives 127.0.0.1.
std::optional<SecretText> normal_ipv4(const std::vector<std::string_view>& parts) {
  if (parts.size() > 4) return std::nullopt;
  std::uint64_t address = 0;
  for (std::size_t i = 0; i < parts.size(); ++i) {
    const auto number = ipv4_number(parts[i]);
    const bool is_last = i + 1 == parts.size();
    // The last number fills all bytes that are left.
    const std::uint64_t limit = std::uint64_t{1} << (is_last ? 8 * (4 - i) : 8);
    if (!number || *number >= limit) return std::nullopt;
    address |= is_last ? *number : *number << (8 * (3 - i));
  }
  return SecretText(
      fmt::format("{}.{}.{}.{}", address >> 24, (address >> 16) & 255, (address >> 8) & 255, address & 255));
}

std::optional<SecretText> normal_ipv6(std::string_view text) {
  // Also keeps out zones such as "%eth0", which Boost would read.
  if (text.find_first_not_of("0123456789abcdefABCDEF:.") != std::string_view::npos) return std::nullopt;
  boost::system::error_code failure;
  const auto bytes = boost::asio::ip::make_address_v6(std::string(text), failure).to_bytes();
  if (failure) return std::nullopt;

  std::array<unsigned, 8> groups;
  for (std::size_t i = 0; i < 8; ++i) groups[i] = static_cast<unsigned>(bytes[2 * i] << 8 | bytes[2 * i + 1]);
  // "::" stands for the first of the longest runs of zeros, unless that is a single one.
  std::size_t gap = 8;
  std::size_t gap_length = 1;
  for (std::size_t start = 0; start < 8; ++start) {
    std::size_t end = start;
    while (end < 8 && groups[end] == 0) ++end;
    // In 1:0:0:2:0:0:0:3 the run at 1 has length 2, then the one at 4 wins with 3. A later run of
    // equal length does not replace the first, and the initial length 1 rules out single zeros.
    if (end - start > gap_length) {
      gap = start;
      gap_length = end - start;
    }
  }
  std::string out = "[";
  for (std::size_t i = 0; i < 8; ++i) {
    if (i == gap) {
      out += "::";
      // The loop's own step skips the last zero.
      i += gap_length - 1;
    } else {
      // No colon after the bracket or "::", which already separate.
      if (out.back() != '[' && out.back() != ':') out += ':';
      fmt::format_to(std::back_inserter(out), "{:x}", groups[i]);
    }
  }
  return SecretText(out + "]");
}

/// Nothing when there are no brackets at all.
std::optional<std::string_view> bracketed(std::string_view text) {
  if (!text.starts_with('[')) return std::nullopt;
  // An unclosed bracket gives an empty address, which fails as IPv6 instead of being tried as a
  // name.
  return text.ends_with(']') ? text.substr(1, text.size() - 2) : "";
}

}  // namespace

std::optional<SecretText> normal_host(std::string_view text) {
  if (const auto address = bracketed(text)) return normal_ipv6(*address);
  // Decoded before the check, so that "ho%2Fst" cannot bring in a slash. A "%" that is left is
  // refused too, or a second parse might decode it again.
  const SecretText decoded = percent_decode(text);
  SecretText host;
  for (const char c : decoded.view()) {
    const auto byte = static_cast<unsigned char>(c);
    if (byte <= 0x20 || byte >= 0x7f || c == '%' || forbidden_in_hosts.find(c) != std::string_view::npos) {
      return std::nullopt;
    }
    host.push_back(to_ascii_lower(c));
  }
  if (host.empty()) return std::nullopt;
  const auto parts = labels(host);
  return ends_in_number(parts.back()) ? normal_ipv4(parts) : host;
}

std::optional<SecretText> opaque_host(std::string_view text) {
  if (const auto address = bracketed(text)) return normal_ipv6(*address);
  if (text.find_first_of(forbidden_in_hosts) != std::string_view::npos) return std::nullopt;
  SecretText host;
  append_percent_encoded(host, text, "");
  return host;
}

}  // namespace zelto::net
