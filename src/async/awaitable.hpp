#pragma once

#include <boost/asio/any_io_executor.hpp>
#include <boost/asio/awaitable.hpp>
#include <boost/asio/this_coro.hpp>

#include "base/clock.hpp"

namespace zelto::async {

/// What a function returns that waits. It starts when it is awaited.
template <class T = void>
using Awaitable = boost::asio::awaitable<T>;

using Executor = boost::asio::any_io_executor;

/// Waits, unless the task is aborted before.
Awaitable<> sleep_for(Duration duration);

/// Fails when the task was aborted. For long work between two waits.
Awaitable<> check_aborted();

}  // namespace zelto::async
