#include "helper/helper_pipe.hpp"

#include <array>
#include <boost/asio/as_tuple.hpp>
#include <boost/asio/local/stream_protocol.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <chrono>
#include <filesystem>
#include <optional>

#include "async/blocking.hpp"
#include "async/open_socket.hpp"
#include "async/task.hpp"
#include "async/within.hpp"
#include "base/bytes.hpp"
#include "helper/sas_policy.hpp"
#include "platform/console.hpp"
#include "platform/helper_service.hpp"
#include "platform/signin_files.hpp"

namespace zelto::helper {
namespace {

using namespace std::chrono_literals;
using boost::asio::local::stream_protocol;

constexpr auto result_or_error = boost::asio::as_tuple(boost::asio::use_awaitable);

/// Whoever asks again within a second has pressed a key twice.
class RequestLimit {
public:
  bool admits(Instant now) {
    if (last_ && now - *last_ < 1s) return false;
    last_ = now;
    return true;
  }

private:
  std::optional<Instant> last_;
};

/// An earlier service may have left its socket behind. None when the place can't be had.
std::optional<stream_protocol::acceptor> open_pipe(const async::Executor& executor) {
  const std::filesystem::path path = platform::helper_socket_path();
  std::error_code ignored;
  std::filesystem::create_directories(path.parent_path(), ignored);
  std::filesystem::remove(path, ignored);
  stream_protocol::acceptor listener(executor);
  boost::system::error_code error = async::open_socket(listener, stream_protocol());
  if (!error) listener.bind(path.string(), error);
  if (error) return std::nullopt;
  // Everybody may knock; who they are shows then.
  std::filesystem::permissions(path, std::filesystem::perms(0666), ignored);
  listener.listen(stream_protocol::acceptor::max_listen_connections, error);
  return error ? std::nullopt : std::optional(std::move(listener));
}

/// One read only: a request in pieces is none.
async::Awaitable<bool> asks_for_ctrl_alt_del(stream_protocol::socket& person) {
  std::array<char, 16> buffer;
  const auto read = co_await async::within(2s, person.async_read_some(boost::asio::buffer(buffer), result_or_error));
  co_return read && !std::get<0>(*read) && std::string_view(buffer.data(), std::get<1>(*read)) == "sas\n";
}

void send_secure_attention_sequence() {
  const auto console = software_sas_allowed() ? platform::present_console() : std::nullopt;
  const bool is_sent = console && platform::press_ctrl_alt_del(*console);
  platform::append_signin_host_log(is_sent ? "Ctrl+Alt+Del sent" : "Ctrl+Alt+Del is not available on this computer");
}

async::Awaitable<> serve(stream_protocol::acceptor& listener) {
  RequestLimit limit;
  while (true) {
    auto [error, person] = co_await listener.async_accept(result_or_error);
    co_await async::check_aborted();
    if (error) {
      co_await async::sleep_for(100ms);  // the system may have no more room for connections
      continue;
    }
    async::keep_to_process(person.native_handle());
    if (!platform::comes_from_present_person(person.native_handle())) continue;
    if (co_await asks_for_ctrl_alt_del(person) && limit.admits(SteadyClock::now())) {
      co_await async::blocking(send_secure_attention_sequence);
    }
  }
}

}  // namespace

async::Awaitable<> serve_helper_pipe() {
  const async::Executor executor = co_await boost::asio::this_coro::executor;
  while (true) {
    if (auto listener = open_pipe(executor)) co_await serve(*listener);
    platform::append_signin_host_log("helper pipe: cannot create");
    co_await async::sleep_for(5s);
  }
}

}  // namespace zelto::helper
