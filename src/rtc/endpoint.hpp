#pragma once

#include <boost/asio/ip/udp.hpp>

namespace zelto::rtc {

using Endpoint = boost::asio::ip::udp::endpoint;

}  // namespace zelto::rtc
