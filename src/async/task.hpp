#pragma once

#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/cancellation_signal.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/post.hpp>
#include <condition_variable>
#include <exception>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>

#include "async/awaitable.hpp"
#include "async/end_of_process.hpp"
#include "async/race.hpp"
#include "base/error.hpp"

namespace zelto::async {

/// Thrown when a value is asked of a task that has none: it was dropped, or a fault ended it.
class TaskEnded : public std::runtime_error {
public:
  TaskEnded() : std::runtime_error("the task ended abnormally") {}
};

/// How a task ended: with its value, with a sentence for a person, or abnormally.
template <class T>
class Outcome {
public:
  using Value = std::conditional_t<std::is_void_v<T>, std::monostate, T>;

  Outcome() = default;
  explicit Outcome(Value value) : result_(std::in_place_index<1>, std::move(value)) {}
  explicit Outcome(const EngineError& failure) : Outcome(std::make_exception_ptr(failure)) {}
  /// `failure` holds an `EngineError` or what derives from it.
  explicit Outcome(std::exception_ptr failure) : result_(std::in_place_index<2>, Failure{std::move(failure)}) {}

  bool has_value() const { return result_.index() == 1; }
  bool ended_abnormally() const { return result_.index() == 0; }
  const EngineError* failure() const { return result_.index() == 2 ? std::get<2>(result_).error : nullptr; }

  /// The value; throws the `EngineError` as it was thrown, or `TaskEnded`.
  T value() && {
    if (auto* failure = std::get_if<2>(&result_)) std::rethrow_exception(failure->exception);
    if (ended_abnormally()) throw TaskEnded();
    if constexpr (!std::is_void_v<T>) return std::get<1>(std::move(result_));
  }

private:
  struct Failure {
    explicit Failure(std::exception_ptr thrown) : exception(std::move(thrown)) {
      try {
        std::rethrow_exception(exception);
      } catch (const EngineError& found) {
        error = &found;
      }
    }
    std::exception_ptr exception;
    const EngineError* error;  // inside the exception
  };

  std::variant<std::monostate, Value, Failure> result_;
};

namespace detail {

/// What a runtime knows of each of its tasks.
class TaskControl : public std::enable_shared_from_this<TaskControl> {
public:
  explicit TaskControl(const Executor& executor) : executor_(executor) {}
  virtual ~TaskControl() = default;

  void abort();
  /// To be called when the signal has its slot: an abort that came before counts from now on.
  void begin_to_hear();
  void detach(std::string name);

  /// What aborts the task. Whoever runs the task keeps it until the last step is done.
  const std::shared_ptr<boost::asio::cancellation_signal>& signal() const { return signal_; }

protected:
  /// Called in the handler of an exception that is no `EngineError`.
  void note_fault();
  /// Called once, when the task's frames are gone.
  void note_end();

  std::mutex mutex_;
  bool ended_ = false;

private:
  friend class TaskRegister;
  void emit_abort();
  void report_fault();

  Executor executor_;  // none once the task has ended: its handle may outlive the runtime; so with `signal_`
  std::shared_ptr<boost::asio::cancellation_signal> signal_ = std::make_shared<boost::asio::cancellation_signal>();
  std::function<void(std::string_view)> report_;
  std::string fault_;
  bool can_hear_ = false;
  std::optional<std::string> detached_as_;
};

/// Enters a new task in the books of its runtime; false when the runtime is closing.
bool register_task(const Executor& executor, TaskControl& task);

/// The executor for one new task on the runtime behind `executor`.
Executor executor_of_its_own(const Executor& executor);

template <class T>
class TaskState : public TaskControl {
public:
  using TaskControl::TaskControl;

  static void start(const std::shared_ptr<TaskState>& state, const Executor& executor, Awaitable<T> body) {
    boost::asio::co_spawn(executor, run(End(state), std::move(body)),
                          boost::asio::bind_cancellation_slot(state->signal()->slot(),
                                                              [signal = state->signal()](std::exception_ptr) {}));
    state->begin_to_hear();
  }

  /// Where no thread is left, a task ends before its first step.
  static void refuse(std::shared_ptr<TaskState> state, Awaitable<T> body) {
    const End end(std::move(state));
    const Awaitable<T> dropped = std::move(body);
  }

  std::optional<Outcome<T>> try_take() {
    const std::lock_guard lock(mutex_);
    if (!ended_) return std::nullopt;
    return std::exchange(outcome_, Outcome<T>());
  }

  Outcome<T> wait() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return ended_; });
    return std::exchange(outcome_, Outcome<T>());
  }

  WatchList watchers;

private:
  /// Tells the end of a task when it goes.
  struct End {
    explicit End(std::shared_ptr<TaskState> ended) : state(std::move(ended)) {}
    End(End&&) = default;
    ~End() {
      if (!state) return;
      state->note_end();
      state->changed_.notify_all();
      state->watchers.wake_all();
    }
    std::shared_ptr<TaskState> state;
  };

  /// A task that is aborted before its first step never comes here, and only the arguments go: so they tell the end.
  /// `end` is the first of them, and goes last.
  static Awaitable<> run(End end, Awaitable<T> body) {
    TaskState* const state = end.state.get();
    try {
      // The body's frame goes before the end is told, so that nothing of the task is left when its owner goes on.
      Awaitable<T> running = std::move(body);
      if constexpr (std::is_void_v<T>) {
        co_await std::move(running);
        state->outcome_ = Outcome<T>(std::monostate{});
      } else {
        state->outcome_ = Outcome<T>(co_await std::move(running));
      }
    } catch (const EngineError&) {
      state->outcome_ = Outcome<T>(std::current_exception());
    } catch (...) {
      state->note_fault();
    }
  }

  Outcome<T> outcome_;
  std::condition_variable changed_;
};

}  // namespace detail

/// A running task. Dropping the handle aborts the task at its next wait; its destructors run, and nobody waits for
/// them: a task owns everything that it touches. As a source a task gives its outcome, once.
template <class T = void>
class [[nodiscard]] Task {
public:
  using value_type = Outcome<T>;

  Task() = default;
  explicit Task(std::shared_ptr<detail::TaskState<T>> state) : state_(std::move(state)) {}
  Task(Task&& other) noexcept : state_(std::exchange(other.state_, nullptr)) {}
  Task& operator=(Task&& other) noexcept {
    if (this != &other) {
      abort();
      state_ = std::exchange(other.state_, nullptr);
    }
    return *this;
  }
  ~Task() { abort(); }

  explicit operator bool() const { return state_ != nullptr; }

  void abort() {
    if (state_) state_->abort();
  }

  /// Lets the task run on without an owner. A fault that ends it is logged under this name.
  void detach(std::string_view name) && {
    if (state_) std::exchange(state_, nullptr)->detach(std::string(name));
  }

  /// Waits for the end, also after an abort.
  Awaitable<Outcome<T>> join() { return take(*this); }

  /// Blocks the calling thread until the end. Only for threads that belong to no runtime.
  Outcome<T> wait() { return state_->wait(); }

  std::optional<Outcome<T>> try_take() { return state_->try_take(); }
  WatchList* watchers() { return &state_->watchers; }

private:
  std::shared_ptr<detail::TaskState<T>> state_;
};

/// Starts a task beside the caller, on the same runtime: `spawn(co_await this_coro::executor, receive_loop(...))`.
template <class T>
Task<T> spawn(const Executor& executor, Awaitable<T> body) {
  const Executor own_executor = detail::executor_of_its_own(executor);
  auto state = std::make_shared<detail::TaskState<T>>(own_executor);
  const auto work = boost::asio::make_work_guard(own_executor);  // a runtime that closes now still runs this task
  const bool is_closing = !detail::register_task(own_executor, *state);
  if (is_closing && has_all_work_ended()) {
    detail::TaskState<T>::refuse(state, std::move(body));
    return Task<T>(std::move(state));
  }
  detail::TaskState<T>::start(state, own_executor, std::move(body));
  if (is_closing) state->abort();
  return Task<T>(std::move(state));
}

}  // namespace zelto::async
