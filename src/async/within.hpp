#pragma once

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/deferred.hpp>
#include <boost/asio/experimental/parallel_group.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <exception>
#include <optional>
#include <type_traits>
#include <utility>
#include <variant>

#include "async/awaitable.hpp"

namespace zelto::async {

namespace detail {

template <class T>
using Kept = std::conditional_t<std::is_void_v<T>, std::monostate, T>;

template <class T>
Awaitable<> keep_result(Awaitable<T> body, std::optional<Kept<T>>& result) {
  if constexpr (std::is_void_v<T>) {
    co_await std::move(body);
    result.emplace();
  } else {
    result.emplace(co_await std::move(body));
  }
}

/// Rethrows, unless the exception only says that a wait was cut short.
void rethrow_unless_aborted(const std::exception_ptr& exception);

}  // namespace detail

/// Gives any wait a deadline: its result, or nothing when the time ran out first. The wait is over in both cases, so it
/// may use what belongs to the caller. A result that comes together with the deadline counts.
template <class T>
Awaitable<std::optional<detail::Kept<T>>> within(Duration limit, Awaitable<T> body) {
  const Executor executor = co_await boost::asio::this_coro::executor;
  std::optional<detail::Kept<T>> result;
  boost::asio::steady_timer timer(executor, limit);
  const auto [order, exception, error] =
      co_await boost::asio::experimental::make_parallel_group(
          boost::asio::co_spawn(executor, detail::keep_result(std::move(body), result), boost::asio::deferred),
          timer.async_wait(boost::asio::deferred))
          .async_wait(boost::asio::experimental::wait_for_one(), boost::asio::use_awaitable);
  if (!result) {
    detail::rethrow_unless_aborted(exception);
    co_await check_aborted();
  }
  co_return result;
}

}  // namespace zelto::async
