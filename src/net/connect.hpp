#pragma once

#include <boost/asio/ip/tcp.hpp>
#include <cstdint>
#include <string>
#include <tl/expected.hpp>

#include "async/awaitable.hpp"

namespace zelto::net {

/// Connects to the address of a host that answers first. They are tried in turn, but none waits long for the one
/// before it, which may never answer.
async::Awaitable<tl::expected<boost::asio::ip::tcp::socket, boost::system::error_code>> connect_to_host(
    std::string host, std::uint16_t port);

}  // namespace zelto::net
