#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "rtc/endpoint.hpp"

namespace zelto::rtc {

/// Reads "127.0.0.1:0" or "[::1]:0". A name is no address.
std::optional<Endpoint> parse_endpoint(std::string_view text);
std::string to_text(const Endpoint& endpoint);

/// The addresses of this computer that others may reach, those of the default route first.
std::vector<boost::asio::ip::address> host_addresses();

}  // namespace zelto::rtc
