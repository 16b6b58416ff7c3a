#include "platform/mac_address.hpp"

#include <algorithm>

#include "base/encoding.hpp"
#include "base/text.hpp"

namespace zelto::platform {
namespace {

constexpr std::size_t longest_text = 17;
constexpr std::size_t most_addresses = 4;
constexpr std::uint8_t locally_administered = 0x02;

/// True for nobody's address and for everybody's.
bool is_unusable(const MacAddress& address) {
  return std::ranges::all_of(address, [&](std::uint8_t byte) { return byte == address[0]; }) &&
         (address[0] == 0 || address[0] == 0xff);
}

}  // namespace

std::optional<MacAddress> parse_mac_address(std::string_view text) {
  if (text.size() > longest_text) return std::nullopt;
  std::string digits;
  std::ranges::copy_if(text, std::back_inserter(digits), is_hex_digit);
  const auto bytes = from_hex(digits);
  MacAddress address;
  if (!bytes || bytes->size() != address.size()) return std::nullopt;
  std::ranges::copy(*bytes, address.begin());
  return is_unusable(address) ? std::nullopt : std::optional(address);
}

std::vector<std::string> wakeable_addresses(const std::vector<MacAddress>& adapters) {
  std::vector<std::string> found;
  for (const MacAddress& address : adapters) {
    if (found.size() == most_addresses) break;
    if (is_unusable(address) || (address[0] & locally_administered) != 0) continue;
    std::string text = to_hex(address);
    if (std::ranges::find(found, text) == found.end()) found.push_back(std::move(text));
  }
  return found;
}

const std::vector<std::string>& local_mac_addresses() {
  [[clang::no_destroy]] static const std::vector<std::string> addresses = wakeable_addresses(adapter_addresses());
  return addresses;
}

}  // namespace zelto::platform
