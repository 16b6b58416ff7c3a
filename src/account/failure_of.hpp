#pragma once

#include <optional>
#include <string>

#include "async/awaitable.hpp"
#include "base/error.hpp"

namespace zelto::account {

/// Does a step and gives the sentence with which it failed; nothing when it did not.
inline async::Awaitable<std::optional<std::string>> failure_of(async::Awaitable<> step) {
  try {
    co_await std::move(step);
  } catch (const EngineError& failure) {
    co_return failure.what();
  }
  co_return std::nullopt;
}

}  // namespace zelto::account
