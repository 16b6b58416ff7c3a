#include "net/connect.hpp"

#include <dlfcn.h>
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <netdb.h>

#include <boost/asio/read_until.hpp>
#include <boost/asio/write.hpp>
#include <string>
#include <thread>
#include <vector>

#include "async/inherited_sockets_test.hpp"
#include "async/runtime.hpp"
#include "async/within.hpp"
#include "net/http_client.hpp"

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

tcp::endpoint at(const char* address, std::uint16_t port) {
  return {boost::asio::ip::make_address(address), port};
}

/// Where nobody takes the first connection, the next ones hear nothing.
struct Silence {
  explicit Silence(const tcp::endpoint& place) : deaf(context, tcp::v4()), first(context) {
    deaf.bind(place);
    deaf.listen(0);
    first.connect(place);
  }
  boost::asio::io_context context;
  tcp::acceptor deaf;
  tcp::socket first;
};

TEST(ConnectToHost, keeps_the_first_address_that_answers) {
  boost::asio::io_context context;
  const tcp::acceptor listener(context, at(answering, 0));
  const std::uint16_t port = listener.local_endpoint().port();
  const Silence silence(at(silent, port));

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

TEST(HttpRequests, go_to_the_next_address_when_one_is_silent) {
  boost::asio::io_context context;
  tcp::acceptor listener(context, at(answering, 0));
  const std::uint16_t port = listener.local_endpoint().port();
  const Silence silence(at(silent, port));
  std::thread service([&] {
    tcp::socket client = listener.accept();
    std::string request;
    boost::system::error_code nothing_asked;
    boost::asio::read_until(client, boost::asio::dynamic_buffer(request), "\r\n\r\n", nothing_asked);
    if (nothing_asked) return;
    boost::asio::write(client, boost::asio::buffer(std::string_view("HTTP/1.1 204 No Content\r\n\r\n")));
  });
  addresses_of_the_host = {silent, answering};
  const async::Runtime runtime({"test"});
  const HttpClient client({.time_limit = 4s, .https_only = false});
  const Url url = *Url::parse(fmt::format("http://many.example:{}/", port));
  const auto answer = runtime.spawn(client.send({.url = url})).wait().value();
  EXPECT_EQ(answer ? answer->status() : 0, 204);
  if (!answer) tcp::socket(context).connect(at(answering, port));  // or the service would wait for ever
  service.join();
}

}  // namespace
}  // namespace zelto::net
