#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zelto::platform {

/// The hardware address of a network adapter: what wakes a computer over the network.
using MacAddress = std::array<std::uint8_t, 6>;

/// Twelve digits with any separators, at most 17 bytes. Addresses of nobody and of everybody are refused.
std::optional<MacAddress> parse_mac_address(std::string_view text);

/// Those that belong to real adapters, each once and at most four, as twelve digits.
std::vector<std::string> wakeable_addresses(const std::vector<MacAddress>& adapters);

/// The addresses of this computer by which others can wake it, looked up once.
const std::vector<std::string>& local_mac_addresses();

/// The adapters of this computer in the system's order.
std::vector<MacAddress> adapter_addresses();

}  // namespace zelto::platform
