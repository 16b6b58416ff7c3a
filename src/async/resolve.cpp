#include "async/resolve.hpp"

#include <netdb.h>

#include <boost/asio/ip/tcp.hpp>
#include <cstring>

#include "async/blocking.hpp"

namespace zelto::async {

Awaitable<std::vector<boost::asio::ip::address>> resolve(std::string host) {
  boost::system::error_code no_address;
  const auto literal = boost::asio::ip::make_address(host, no_address);
  if (!no_address) co_return std::vector{literal};
  co_return co_await blocking([host] {
    std::vector<boost::asio::ip::address> addresses;
    addrinfo hints{};
    // Without a socket type, the system may list the same address once for each type.
    hints.ai_socktype = SOCK_STREAM;
    addrinfo* found = nullptr;
    // Every failure becomes an empty list.
    if (getaddrinfo(host.c_str(), nullptr, &hints, &found) != 0) return addresses;
    for (const addrinfo* entry = found; entry != nullptr; entry = entry->ai_next) {
      boost::asio::ip::tcp::endpoint endpoint;
      if (entry->ai_addrlen > endpoint.capacity()) continue;
      std::memcpy(endpoint.data(), entry->ai_addr, entry->ai_addrlen);
      endpoint.resize(entry->ai_addrlen);
      addresses.push_back(endpoint.address());
    }
    freeaddrinfo(found);
    return addresses;
  });
}

}  // namespace zelto::async
