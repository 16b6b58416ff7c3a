#pragma once

#include <boost/asio/ip/address.hpp>
#include <string>
#include <vector>

#include "async/awaitable.hpp"

namespace zelto::async {

/// The addresses of a host, in the order of the system's preference; none when the name is unknown. Several names are
/// looked up side by side, and nothing that closes waits for the name service.
Awaitable<std::vector<boost::asio::ip::address>> resolve(std::string host);

}  // namespace zelto::async
