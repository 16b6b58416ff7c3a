#include "async/turn.hpp"

#include <boost/asio/error.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/system/system_error.hpp>

namespace zelto::async {

void detail::fail_if_aborted(const Executor& executor, const boost::asio::cancellation_state& state) {
  const TaskExecutor* const task = TaskExecutor::of(executor);
  if (state.cancelled() != boost::asio::cancellation_type::none || (task != nullptr && task->is_aborted())) {
    throw boost::system::system_error(boost::asio::error::operation_aborted);
  }
}

bool detail::turn_is_over() {
  thread_local Instant last_turn;
  const Instant now = SteadyClock::now();
  if (now - last_turn < std::chrono::milliseconds(1)) return false;
  last_turn = now;
  return true;
}

Awaitable<> detail::let_others_go_first(Executor executor) {
  co_await boost::asio::post(std::move(executor), boost::asio::use_awaitable);
}

Awaitable<> check_aborted() {
  const Executor executor = co_await boost::asio::this_coro::executor;
  if (detail::turn_is_over()) co_await detail::let_others_go_first(executor);
  detail::fail_if_aborted(executor, co_await boost::asio::this_coro::cancellation_state);
}

}  // namespace zelto::async
