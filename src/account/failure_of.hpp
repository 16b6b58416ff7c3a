#pragma once

#include <optional>

#include "async/awaitable.hpp"
#include "base/error.hpp"

namespace zelto::account {

/// Does a step and gives its failure, if there was one. A fault counts as one, so that it never ends more than the
/// step.
inline async::Awaitable<std::optional<EngineError>> failure_of(async::Awaitable<> step) {
  std::optional<EngineError> failure;
  try {
    co_await std::move(step);
    co_return std::nullopt;
  } catch (const EngineError& error) {
    failure = error;
  } catch (const std::exception&) {
    failure.emplace("Identity service unavailable");
  }
  co_await async::check_aborted();
  co_return failure;
}

}  // namespace zelto::account
