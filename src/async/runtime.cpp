/*
 * Runs tasks on worker threads and lets them unwind when their runtime or the process ends. Each
 * task is entered in the register of its context, and leaves it at its end with a copy of the
 * fault handler. Closing a runtime aborts the entered tasks and drops the work guard, so that the
 * workers return once nothing is left to run. The last worker then takes the runtime out of the
 * process-wide register, which is what the end of the process waits for.
 */
#include "async/runtime.hpp"

#include <openssl/crypto.h>

#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/query.hpp>
#include <boost/system/system_error.hpp>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <unordered_set>
#include <vector>

#include "async/end_of_process.hpp"
#include "async/threads.hpp"
#include "async/turn.hpp"

namespace zelto::async {
namespace detail {

/// The books of one runtime: which tasks run, and who is told of faults.
class TaskRegister : public boost::asio::execution_context::service {
public:
  using key_type = TaskRegister;
  [[clang::no_destroy]] inline static boost::asio::execution_context::id id;

  explicit TaskRegister(boost::asio::execution_context& context) : service(context) {}

  static TaskRegister& of(const Executor& executor) {
    return boost::asio::use_service<TaskRegister>(boost::asio::query(executor, boost::asio::execution::context));
  }

  // The task is entered even during closing. False tells the caller of that, since a `close` that
  // has already copied the list will not abort this task.
  bool add(TaskControl& task) {
    const std::lock_guard lock(mutex_);
    tasks_.insert(&task);
    return !closing_;
  }

  void remove(TaskControl& task) {
    const std::lock_guard lock(mutex_);
    tasks_.erase(&task);
  }

  void close() {
    std::vector<std::shared_ptr<TaskControl>> running;
    {
      const std::lock_guard lock(mutex_);
      closing_ = true;
      for (TaskControl* task : tasks_) {
        // A task whose last owner is gone is already being destroyed and is passed over.
        if (auto shared = task->weak_from_this().lock()) running.push_back(std::move(shared));
      }
    }
    // Aborting takes the task's mutex, and `note_end` holds that one while it calls `remove`. With
    // `mutex_` still held here, the two could block each other for ever.
    for (const auto& task : running) task->abort();
  }

  void report(std::string_view what) const {
    if (on_fault) on_fault(what);
  }

  // Set before the workers start, and read without the lock from then on.
  std::function<void(std::string_view)> on_fault;

private:
  void shutdown() override {}

  std::mutex mutex_;
  bool closing_ = false;
  std::unordered_set<TaskControl*> tasks_;
};

bool register_task(const Executor& executor, TaskControl& task) {
  return TaskRegister::of(executor).add(task);
}

Executor executor_of_its_own(const Executor& executor) {
  auto& context = boost::asio::query(executor, boost::asio::execution::context);
  // The cast holds only for executors of an `io_context`, such as those a `Runtime` gives out.
  return TaskExecutor(static_cast<boost::asio::io_context&>(context));
}

void TaskControl::abort() {
  const std::lock_guard lock(mutex_);
  // This comes first because `note_end` has emptied `executor_` by then.
  if (ended_) return;
  TaskExecutor::of(executor_)->note_abort();
  if (can_hear_) emit_abort();
}

// An abort that came earlier was only noted on the executor; it is emitted now.
void TaskControl::begin_to_hear() {
  const std::lock_guard lock(mutex_);
  can_hear_ = true;
  if (!ended_ && TaskExecutor::of(executor_)->is_aborted()) emit_abort();
}

void TaskControl::emit_abort() {
  // Posted, so that the signal is emitted on the task's own executor; the copied pointer keeps it
  // alive until then.
  boost::asio::post(executor_, [signal = signal_] { signal->emit(boost::asio::cancellation_type::terminal); });
}

// The fault is reported by whichever comes second, this call or the end of the task.
void TaskControl::detach(std::string name) {
  const std::lock_guard lock(mutex_);
  detached_as_ = std::move(name);
  if (ended_ && !fault_.empty()) report_fault();
}

// Must be called from within a catch block, since it throws the current exception again to learn
// its type.
void TaskControl::note_fault() {
  try {
    throw;
  } catch (const boost::system::system_error& error) {
    if (error.code() == boost::asio::error::operation_aborted) return;  // the owner wanted it so
    fault_ = error.what();
  } catch (const std::exception& error) {
    fault_ = error.what();
  } catch (...) {
    fault_ = "unknown fault";
  }
}

void TaskControl::note_end() {
  // Both are declared before the lock, so what they take over is let go after the mutex is
  // released.
  Executor executor;
  std::shared_ptr<boost::asio::cancellation_signal> signal;
  const std::lock_guard lock(mutex_);
  executor.swap(executor_);
  signal.swap(signal_);
  TaskRegister& tasks = TaskRegister::of(executor);
  tasks.remove(*this);
  // Copied, because a later `detach` may come when the runtime is gone.
  report_ = tasks.on_fault;
  ended_ = true;
  if (detached_as_ && !fault_.empty()) report_fault();
}

void TaskControl::report_fault() {
  if (report_) report_(*detached_as_ + ": " + fault_);
}

}  // namespace detail

struct Runtime::State {
  explicit State(std::size_t workers)
      : context(static_cast<int>(workers)), work(boost::asio::make_work_guard(context)), workers(workers) {}

  boost::asio::io_context context;
  std::mutex closing;
  boost::asio::executor_work_guard<boost::asio::io_context::executor_type> work;
  std::atomic<std::size_t> workers;
  std::vector<std::thread> threads;

  /// Aborted tasks unwind from the inside out, as their references to each other need. A worker ends when none is left.
  void close() {
    // Both `Register::end` and the destructor of the runtime may close it, even at the same time.
    const std::lock_guard lock(closing);
    detail::TaskRegister::of(context.get_executor()).close();
    work.reset();
  }

  void run_worker() {
    // An exception from a handler leaves `run`, but does not stop the context, so the worker
    // reports it and goes on.
    while (true) {
      try {
        context.run();
        return;
      } catch (const std::exception& fault) {
        detail::TaskRegister::of(context.get_executor()).report(fault.what());
      }
    }
  }
};

/// The runtimes whose workers still run.
class Runtime::Register {
public:
  /// Never destroyed, since it outlasts them all.
  static Register& of_process() {
    static auto* const runtimes = new Register;
    return *runtimes;
  }

  void add(State& runtime) {
    const std::lock_guard lock(mutex_);
    runtimes_.insert(&runtime);
    // A runtime made after the end of the process has begun is closed at once.
    if (has_ended_) runtime.close();
  }

  void remove(State& runtime) {
    const std::lock_guard lock(mutex_);
    runtimes_.erase(&runtime);
    changed_.notify_all();
  }

  void end(Instant deadline) {
    std::unique_lock lock(mutex_);
    has_ended_ = true;
    // The states stay alive here: the last worker of each holds a reference until its `remove` has
    // had this mutex.
    for (State* runtime : runtimes_) runtime->close();
    changed_.wait_until(lock, deadline, [&] { return runtimes_.empty(); });
  }

private:
  std::mutex mutex_;
  std::condition_variable changed_;
  std::unordered_set<State*> runtimes_;
  bool has_ended_ = false;
};

void detail::end_all_runtimes(Instant deadline) {
  Runtime::Register::of_process().end(deadline);
}

Runtime::Runtime(RuntimeOptions options) : state_(std::make_shared<State>(options.workers)) {
  detail::TaskRegister::of(state_->context.get_executor()).on_fault = std::move(options.on_fault);
  try {
    for (std::size_t i = 0; i < options.workers; ++i) {
      state_->threads.emplace_back([state = state_, name = options.name] {
        name_this_thread(name);
        leave_signals_to_application();
        state->run_worker();
        OPENSSL_thread_stop();  // or it would happen after the thread has counted as gone
        // With two workers the count goes from 2 to 1 to 0, and only the second one removes the
        // runtime.
        if (--state->workers == 0) Register::of_process().remove(*state);
      });
    }
  } catch (...) {
    // The work guard would keep the threads already started in `run` for ever, and destroying them
    // unjoined would end the process.
    state_->context.stop();
    for (std::thread& thread : state_->threads) thread.join();
    throw;
  }
  // No `remove` can come before this, since the work guard holds the workers until a `close`.
  Register::of_process().add(*state_);
}

Runtime::~Runtime() {
  state_->close();
  bool on_own_thread = false;
  for (const std::thread& thread : state_->threads) on_own_thread |= thread.get_id() == std::this_thread::get_id();
  std::vector<std::thread> threads = std::move(state_->threads);
  // A thread cannot join itself. Detached workers finish on their own, each with its own reference
  // to the state.
  for (std::thread& thread : threads) on_own_thread ? thread.detach() : thread.join();
}

Executor Runtime::executor() const {
  return state_->context.get_executor();
}

}  // namespace zelto::async
