#include "host/wake_on_lan.hpp"

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/udp.hpp>

#include "async/open_socket.hpp"
#include "base/bytes.hpp"
#include "base/error.hpp"
#include "platform/mac_address.hpp"
#include "rtc/addresses.hpp"

namespace zelto::host {

void send_wake_on_lan(std::string_view address) {
  using boost::asio::ip::udp;
  const platform::MacAddress adapter = require(platform::parse_mac_address(address), "Invalid network address");
  Bytes signal(6, 0xff);
  for (int i = 0; i < 16; ++i) append(signal, adapter);

  boost::asio::io_context context;
  bool is_sent = false;
  // Left to the system, the signal would only take the way to the internet, which may be that of a VPN.
  for (const boost::asio::ip::address& own : rtc::host_addresses()) {
    if (own.is_v6()) continue;
    udp::socket socket(context);
    require(!async::open_socket(socket, udp::v4()), "Cannot open the network");
    boost::system::error_code error;
    socket.set_option(udp::socket::broadcast(true), error);
    require(!error, "Cannot send on the network");
    socket.bind({own, 0}, error);
    if (error) continue;  // the computer has just left that network
    for (const std::uint16_t port : {9, 7}) {
      socket.send_to(boost::asio::buffer(signal), {boost::asio::ip::address_v4::broadcast(), port}, 0, error);
      is_sent |= !error;
    }
  }
  require(is_sent, "The wake signal could not be sent");
}

}  // namespace zelto::host
