#include "net/connect.hpp"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <netdb.h>

#include <vector>

#include "async/inherited_sockets_test.hpp"
#include "async/runtime.hpp"
#include "async/within.hpp"

namespace {

std::vector<const char*> addresses_of_the_host;

}  // namespace

/// Stands before the C library's own and knows one name more.
extern "C" [[gnu::visibility("default")]] int getaddrinfo(const char* name, const char* service, const addrinfo* hints,
                                                          addrinfo** found) {
  static const auto original = reinterpret_cast<decltype(&::getaddrinfo)>(::dlsym(RTLD_NEXT, "getaddrinfo"));
  if (name == nullptr || std::string_view(name) != "many.example") return original(name, service, hints, found);
  *found = nullptr;
  for (const char* address : addresses_of_the_host) {
    addrinfo** end = found;
    while (*end != nullptr) end = &(*end)->ai_next;
    original(address, service, hints, end);
  }
  return *found == nullptr ? EAI_NONAME : 0;
}

namespace zelto::net {
namespace {

using namespace std::chrono_literals;
using boost::asio::ip::tcp;

constexpr const char* silent = "127.0.0.2";
constexpr const char* refusing = "127.0.0.3";
constexpr const char* answering = "127.0.0.4";

TEST(ConnectToHost, keeps_the_first_address_that_answers) {
  boost::asio::io_context context;
  const auto at = [](const char* address, std::uint16_t port) {
    return tcp::endpoint(boost::asio::ip::make_address(address), port);
  };
  const tcp::acceptor listener(context, at(answering, 0));
  const std::uint16_t port = listener.local_endpoint().port();
  // Where nobody takes the first connection, the next ones hear nothing.
  tcp::acceptor deaf(context, tcp::v4());
  deaf.bind(at(silent, port));
  deaf.listen(0);
  tcp::socket first(context);
  first.connect(at(silent, port));

  const async::Runtime runtime({"test"});
  const struct {
    std::vector<const char*> addresses;
    const char* expected;
    Duration limit;
  } cases[] = {
      {{answering}, answering, 200ms},
      {{silent, answering}, answering, 1s},
      {{silent, silent, refusing, answering}, answering, 1s},
      {{refusing, refusing, answering}, answering, 200ms},
      {{refusing, refusing}, "nobody", 200ms},
      {{}, "nobody", 200ms},
  };
  for (const auto& [addresses, expected, limit] : cases) {
    addresses_of_the_host = addresses;
    const auto inherited = async::inherited_sockets();
    const auto connected = runtime.spawn(async::within(limit, connect_to_host("many.example", port))).wait().value();
    ASSERT_TRUE(connected) << "too late for " << testing::PrintToString(addresses);
    EXPECT_EQ(*connected ? (*connected)->remote_endpoint().address().to_string() : "nobody", expected);
    EXPECT_EQ(async::inherited_sockets(), inherited);
  }
}

}  // namespace
}  // namespace zelto::net
