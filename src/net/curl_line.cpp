#include "net/curl_line.hpp"

#include <poll.h>
#include <sys/ioctl.h>

#include <algorithm>
#include <boost/asio/ip/tcp.hpp>
#include <new>
#include <vector>

#include "async/parker.hpp"

namespace zelto::net {
namespace {

/// curl asks for no time when it wants to turn from an address that stays silent to the next one.
constexpr Duration longest_pause = std::chrono::milliseconds(500);

/// Watches a socket that stays curl's.
class BorrowedSocket {
public:
  BorrowedSocket(const async::Executor& executor, curl_socket_t socket)
      : socket_(executor, boost::asio::ip::tcp::v4(), socket) {}  // waiting is the same for every protocol
  BorrowedSocket(BorrowedSocket&&) = default;
  ~BorrowedSocket() {
    boost::system::error_code ignored;
    if (socket_.is_open()) socket_.release(ignored);
  }

  void wake(const std::shared_ptr<async::Parker>& parker, boost::asio::socket_base::wait_type event) {
    socket_.async_wait(event, [parker](const boost::system::error_code& error) {
      if (error != boost::asio::error::operation_aborted) parker->wake();
    });
  }

private:
  boost::asio::ip::tcp::socket socket_;
};

/// Whether something of what was sent has not reached the other side yet, as far as it has told.
bool is_on_its_way(curl_socket_t socket) {
  int bytes = 0;
  return ::ioctl(socket, TIOCOUTQ, &bytes) == 0 && bytes > 0;
}

void initialize_curl() {
  static const CURLcode result = curl_global_init(CURL_GLOBAL_DEFAULT);
  if (result != CURLE_OK) throw std::bad_alloc();
}

}  // namespace

CurlLine::CurlLine() {
  initialize_curl();
  multi_.reset(curl_multi_init());
  easy_.reset(curl_easy_init());
  if (!multi_ || !easy_) throw std::bad_alloc();
  curl_multi_setopt(multi_.get(), CURLMOPT_SOCKETFUNCTION, &CurlLine::watch);
  curl_multi_setopt(multi_.get(), CURLMOPT_SOCKETDATA, this);
}

CurlLine::~CurlLine() {
  stop();
  // Otherwise curl takes SIGPIPE from the application for a moment, and two threads at once take it for good.
  curl_easy_setopt(easy_.get(), CURLOPT_NOSIGNAL, 1L);
}

int CurlLine::watch(CURL*, curl_socket_t socket, int what, void* self, void*) {
  auto& sockets = static_cast<CurlLine*>(self)->sockets_;
  if (what == CURL_POLL_REMOVE) {
    sockets.erase(socket);
  } else {
    sockets[socket] = what;
  }
  return 0;
}

void CurlLine::start() {
  result_.reset();
  was_refused_ = was_unheard_ = false;
  curl_multi_add_handle(multi_.get(), easy_.get());
}

void CurlLine::stop() {
  curl_easy_getinfo(easy_.get(), CURLINFO_ACTIVESOCKET, &kept_);
  curl_multi_remove_handle(multi_.get(), easy_.get());
}

short CurlLine::news_on_kept() const {
  pollfd kept{kept_, POLLIN, 0};
  return kept_ != CURL_SOCKET_BAD && ::poll(&kept, 1, 0) > 0 ? kept.revents : 0;
}

async::Awaitable<> CurlLine::wait(Instant deadline) {
  const async::Executor executor = co_await boost::asio::this_coro::executor;
  const auto parker = std::make_shared<async::Parker>(executor);
  std::vector<BorrowedSocket> watched;
  watched.reserve(sockets_.size());
  for (const auto& [socket, what] : sockets_) {
    BorrowedSocket& borrowed = watched.emplace_back(executor, socket);
    if (what & CURL_POLL_IN) borrowed.wake(parker, boost::asio::socket_base::wait_read);
    if (what & CURL_POLL_OUT) borrowed.wake(parker, boost::asio::socket_base::wait_write);
  }
  long milliseconds = -1;
  curl_multi_timeout(multi_.get(), &milliseconds);
  if (milliseconds >= 0) deadline = std::min(deadline, SteadyClock::now() + std::chrono::milliseconds(milliseconds));
  deadline = std::min(deadline, SteadyClock::now() + longest_pause);
  co_await parker->park(deadline);
}

async::Awaitable<> CurlLine::advance(Instant deadline) {
  co_await wait(deadline);
  // What says good-bye also tells how much has arrived; a reset does not.
  was_unheard_ = was_unheard_ || (news_on_kept() == POLLIN && is_on_its_way(kept_));
  int running = 0;
  curl_multi_socket_all(multi_.get(), &running);  // between two addresses there is no socket to be named
  int left = 0;
  while (const CURLMsg* message = curl_multi_info_read(multi_.get(), &left)) {
    if (message->msg == CURLMSG_DONE) result_ = message->data.result;
  }
}

}  // namespace zelto::net
