#pragma once

#include <optional>
#include <string>

#include "async/awaitable.hpp"
#include "base/error.hpp"

namespace zelto::account {

/// Does a step and gives the sentence with which it failed; nothing when it did not. A fault has one as well, so that
/// it never ends more than the step.
inline async::Awaitable<std::optional<std::string>> failure_of(async::Awaitable<> step) {
  std::string sentence;
  try {
    co_await std::move(step);
    co_return std::nullopt;
  } catch (const EngineError& failure) {
    sentence = failure.what();
  } catch (const std::exception&) {
    sentence = "Identity service unavailable";
  }
  co_await async::check_aborted();
  co_return sentence;
}

}  // namespace zelto::account
