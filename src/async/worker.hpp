#pragma once

#include <exception>
#include <type_traits>
#include <utility>

#include "async/blocking.hpp"
#include "base/error.hpp"

namespace zelto::async {

/// Runs a job that may block, on a thread made for that. When something else than a sentence of its own ends the job,
/// this one is told.
template <class Job>
Awaitable<std::invoke_result_t<Job&>> on_worker(Job job, const char* sentence_when_it_fails) {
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
    co_return co_await blocking(std::move(telling_job));
  } catch (const TaskEnded&) {
    throw EngineError(sentence_when_it_fails);
  }
}

}  // namespace zelto::async
