#pragma once

#include <exception>
#include <type_traits>
#include <utility>

#include "async/awaitable.hpp"
#include "async/blocking.hpp"
#include "base/error.hpp"

namespace zelto::commands {

/// Runs a job that may block, on a thread made for that. When something else than a sentence of its own ends the job,
/// the application reads this one.
template <class Job>
async::Awaitable<std::invoke_result_t<Job&>> on_worker(Job job, const char* sentence_when_it_fails) {
  auto telling_job = [job = std::move(job), sentence_when_it_fails]() mutable {
    try {
      return job();
    } catch (const EngineError&) {
      throw;
    } catch (const std::exception&) {
      throw EngineError(sentence_when_it_fails);
    }
  };
  try {
    co_return co_await async::blocking(std::move(telling_job));
  } catch (const async::TaskEnded&) {
    throw EngineError(sentence_when_it_fails);
  }
}

}  // namespace zelto::commands
