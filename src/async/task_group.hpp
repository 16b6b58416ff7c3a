#pragma once

#include <exception>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "async/queue.hpp"
#include "async/task.hpp"

namespace zelto::async {

/// Tasks that go on beside each other and end together. One that comes to its end leaves the others alone; the first
/// that fails is what the group gives as a source. Dropping the group aborts them.
class TaskGroup {
public:
  using value_type = std::exception_ptr;

  /// They run where their owner does.
  explicit TaskGroup(Executor executor) : executor_(std::move(executor)) {}

  void start(Awaitable<> body) {
    std::erase_if(tasks_, [](Task<>& task) { return task.try_take().has_value(); });
    tasks_.push_back(spawn(executor_, run(failures_.sender, std::move(body))));
  }

  /// The work of something that has to last as long as the task.
  template <class T, class... Parameters, class... Arguments>
  void start(std::shared_ptr<T> subject, Awaitable<> (T::*work)(Parameters...), Arguments&&... arguments) {
    start(keep(subject, ((*subject).*work)(std::forward<Arguments>(arguments)...)));
  }

  std::optional<std::exception_ptr> try_take() {
    auto failure = failures_.receiver.try_take();
    return failure ? std::move(*failure) : std::nullopt;
  }
  WatchList* watchers() { return failures_.receiver.watchers(); }

  /// Ends all and waits until nothing of them is left.
  Awaitable<> stop() {
    for (Task<>& task : tasks_) task.abort();
    for (Task<>& task : tasks_) co_await task.join();
    tasks_.clear();
  }

private:
  static Awaitable<> run(QueueSender<std::exception_ptr> failures, Awaitable<> body) {
    try {
      co_await std::move(body);
    } catch (...) {
      failures.try_send(std::current_exception());
    }
  }

  static Awaitable<> keep(std::shared_ptr<const void> /*subject*/, Awaitable<> body) { co_await std::move(body); }

  Executor executor_;
  QueueEnds<std::exception_ptr> failures_ = make_queue<std::exception_ptr>(1);
  std::vector<Task<>> tasks_;
};

}  // namespace zelto::async
