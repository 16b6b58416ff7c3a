#include "net/connect.hpp"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <vector>

#include "async/open_socket.hpp"
#include "async/queue.hpp"
#include "async/resolve.hpp"
#include "async/task.hpp"

namespace zelto::net {
namespace {

using boost::asio::ip::tcp;
using Connected = tl::expected<tcp::socket, boost::system::error_code>;

constexpr Duration head_start = std::chrono::milliseconds(250);

async::Awaitable<> connect_to_address(tcp::socket socket, tcp::endpoint address,
                                      async::QueueSender<Connected> results) {
  auto error = async::open_socket(socket, address.protocol());
  if (!error) {
    std::tie(error) = co_await socket.async_connect(address, boost::asio::as_tuple(boost::asio::use_awaitable));
  }
  results.try_send(error ? Connected(tl::unexpected(error)) : Connected(std::move(socket)));
}

}  // namespace

async::Awaitable<Connected> connect_to_host(std::string host, std::uint16_t port) {
  const async::Executor executor = co_await boost::asio::this_coro::executor;
  const auto addresses = co_await async::resolve(std::move(host));
  auto [sender, results] = async::make_queue<Connected>(addresses.size());
  std::vector<async::Task<>> attempts;
  Connected last = tl::unexpected(boost::asio::error::make_error_code(boost::asio::error::host_not_found));
  for (std::size_t failed = 0; failed < addresses.size();) {
    if (attempts.size() < addresses.size()) {
      const tcp::endpoint address(addresses[attempts.size()], port);
      attempts.push_back(async::spawn(executor, connect_to_address(tcp::socket(executor), address, sender)));
    }
    auto ready =
        co_await async::race(results, async::when(attempts.size() < addresses.size(), async::after(head_start)));
    if (ready.index() == 1) continue;
    last = *std::get<0>(std::move(ready));
    if (last) break;
    ++failed;
  }
  co_return last;
}

}  // namespace zelto::net
