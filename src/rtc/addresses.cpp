/*
 * Turns text into endpoints and back, and lists the addresses of this computer. The list comes
 * from the system's network interfaces, without those that are down, loopback addresses and IPv6
 * link-local ones. The source addresses that the routing table would choose for outside
 * destinations are then moved to the front.
 */
#include "rtc/addresses.hpp"

#include <fmt/format.h>
#include <ifaddrs.h>
#include <net/if.h>

#include <algorithm>
#include <boost/asio/io_context.hpp>
#include <charconv>
#include <cstring>

#include "async/open_socket.hpp"

namespace zelto::rtc {
namespace {

using Address = boost::asio::ip::address;

std::optional<Address> address_of(const sockaddr* address) {
  // An interface may have no address at all; families other than IPv4 and IPv6 give nothing
  // either.
  if (address == nullptr) return std::nullopt;
  if (address->sa_family == AF_INET) {
    Endpoint endpoint;
    std::memcpy(endpoint.data(), address, sizeof(sockaddr_in));
    return endpoint.address();
  }
  if (address->sa_family == AF_INET6) {
    Endpoint endpoint(boost::asio::ip::udp::v6(), 0);
    std::memcpy(endpoint.data(), address, sizeof(sockaddr_in6));
    return endpoint.address();
  }
  return std::nullopt;
}

/// Where datagrams to the outside leave from. Connecting a datagram socket only asks the routing table.
std::optional<Address> default_source(const char* somewhere) {
  boost::asio::io_context context;
  const Endpoint target(boost::asio::ip::make_address(somewhere), 9);
  boost::asio::ip::udp::socket socket(context);
  boost::system::error_code error = async::open_socket(socket, target.protocol());
  if (!error) socket.connect(target, error);
  if (error) return std::nullopt;
  return socket.local_endpoint(error).address();
}

}  // namespace

std::optional<Endpoint> parse_endpoint(std::string_view text) {
  // The last colon separates the port, since an IPv6 address has colons of its own: "[::1]:80"
  // splits into "[::1]" and "80".
  const std::size_t colon = text.rfind(':');
  if (colon == std::string_view::npos) return std::nullopt;
  std::string_view host = text.substr(0, colon);
  const bool is_bracketed = host.size() > 2 && host.front() == '[' && host.back() == ']';
  if (is_bracketed) host = host.substr(1, host.size() - 2);
  std::uint16_t port = 0;
  const auto [end, bad_port] = std::from_chars(text.data() + colon + 1, text.data() + text.size(), port);
  // The number must fill the rest of the text and fit 16 bits, so "", "80x" and "65536" are all
  // refused.
  if (bad_port != std::errc{} || end != text.data() + text.size()) return std::nullopt;
  boost::system::error_code error;
  const Address address = boost::asio::ip::make_address(std::string(host), error);
  if (error || address.is_v6() != is_bracketed) return std::nullopt;
  return Endpoint(address, port);
}

std::string to_text(const Endpoint& endpoint) {
  return fmt::format(fmt::runtime(endpoint.address().is_v4() ? "{}:{}" : "[{}]:{}"), endpoint.address().to_string(),
                     endpoint.port());
}

std::vector<Address> host_addresses() {
  std::vector<Address> addresses;
  ifaddrs* interfaces = nullptr;
  if (getifaddrs(&interfaces) != 0) return addresses;
  for (const ifaddrs* entry = interfaces; entry != nullptr; entry = entry->ifa_next) {
    const auto address = address_of(entry->ifa_addr);
    if (!address || (entry->ifa_flags & IFF_UP) == 0 || address->is_loopback()) continue;
    if (address->is_v6() && address->to_v6().is_link_local()) continue;
    addresses.push_back(*address);
  }
  freeifaddrs(interfaces);
  // Each round moves its find to the front, so IPv4, asked last, ends up first: from A, B6, C4
  // come B6, A, C4 and then C4, B6, A. The others keep their order.
  for (const char* somewhere : {"2001:db8::1", "192.0.2.1"}) {
    const auto preferred = default_source(somewhere);
    const auto place = preferred ? std::ranges::find(addresses, *preferred) : addresses.end();
    if (place != addresses.end()) std::rotate(addresses.begin(), place, place + 1);
  }
  return addresses;
}

}  // namespace zelto::rtc
