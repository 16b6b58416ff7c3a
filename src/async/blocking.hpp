#pragma once

#include <exception>
#include <functional>
#include <type_traits>
#include <utility>
#include <variant>

#include "async/one_shot.hpp"
#include "async/task.hpp"

namespace zelto::async {

/// Runs a job on a thread that may block. The threads belong to the process: nothing that closes waits for them. False
/// when the system has no thread to give; the job is dropped then.
bool run_blocking(std::function<void()> job);

/// Runs a job that may block and waits for its result; what the job throws comes back too. When the waiting task is
/// aborted the job runs on alone, so it owns what it touches: capture by value.
template <class Job>
Awaitable<std::invoke_result_t<Job&>> blocking(Job job) {
  using T = std::invoke_result_t<Job&>;
  using Kept = std::conditional_t<std::is_void_v<T>, std::monostate, T>;
  using Result = std::variant<Kept, std::exception_ptr>;
  auto [reply, answer] = make_one_shot<Result>();
  struct Work {
    Job job;
    Reply<Result> reply;
  };
  run_blocking([work = std::make_shared<Work>(std::move(job), std::move(reply))] {
    Result result;
    try {
      if constexpr (std::is_void_v<T>) {
        work->job();
      } else {
        result.template emplace<0>(work->job());
      }
    } catch (...) {
      result.template emplace<1>(std::current_exception());
    }
    work->reply.send(std::move(result));
  });
  auto result = co_await answer.receive();
  if (!result) throw TaskEnded();
  if (auto* exception = std::get_if<1>(&*result)) std::rethrow_exception(*exception);
  if constexpr (!std::is_void_v<T>) co_return std::get<0>(std::move(*result));
}

}  // namespace zelto::async
