#include "async/blocking.hpp"

#include <openssl/crypto.h>

#include <condition_variable>
#include <cstddef>
#include <deque>
#include <mutex>
#include <thread>

#include "async/end_of_process.hpp"
#include "async/threads.hpp"

namespace zelto::async {
namespace {

/// Threads that come when jobs wait for one, and go when they stayed idle.
class BlockingPool {
public:
  bool run(std::function<void()> job) {
    const std::lock_guard lock(mutex_);
    if (has_ended_) return true;  // the waiter sees it
    jobs_.push_back(std::move(job));
    if (jobs_.size() > idle_ && threads_ < most_threads) {
      try {
        std::thread([this] { work(); }).detach();
        ++threads_;
      } catch (const std::system_error&) {
        // The threads that exist will come to it. Without any, the job is dropped, which its waiter sees.
        if (threads_ == 0) {
          job = std::move(jobs_.back());  // ends outside the lock, since what it holds may have jobs of its own
          jobs_.pop_back();
          return false;
        }
      }
    }
    changed_.notify_one();
    return true;
  }

  /// Drops what waits, and waits for what runs.
  void end(Instant deadline) {
    std::unique_lock lock(mutex_);
    has_ended_ = true;
    changed_.notify_all();
    thread_gone_.wait_until(lock, deadline, [&] { return threads_ + leaving_ == 0; });
  }

private:
  static constexpr std::size_t most_threads = 256;
  static constexpr std::chrono::seconds idle_time{10};

  void work() {
    name_this_thread("zelto-blocking");
    leave_signals_to_application();
    std::unique_lock lock(mutex_);
    while (true) {
      ++idle_;
      changed_.wait_for(lock, idle_time, [&] { return has_ended_ || !jobs_.empty(); });
      --idle_;
      if (jobs_.empty()) break;
      std::function<void()> job = std::move(jobs_.front());
      jobs_.pop_front();
      const bool is_dropped = has_ended_;
      lock.unlock();
      if (!is_dropped) job();
      job = nullptr;  // which may take long, too
      lock.lock();
    }
    --threads_;
    ++leaving_;
    lock.unlock();
    OPENSSL_thread_stop();  // or it would happen after the thread has counted as gone
    lock.lock();
    --leaving_;
    thread_gone_.notify_all();
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  std::condition_variable thread_gone_;
  std::deque<std::function<void()>> jobs_;
  std::size_t idle_ = 0;
  std::size_t threads_ = 0;
  std::size_t leaving_ = 0;
  bool has_ended_ = false;
};

BlockingPool& blocking_pool() {
  // Never destroyed: a job may still run when the process ends.
  static auto* const pool = new BlockingPool;
  return *pool;
}

}  // namespace

bool run_blocking(std::function<void()> job) {
  return blocking_pool().run(std::move(job));
}

void detail::end_blocking_pool(Instant deadline) {
  blocking_pool().end(deadline);
}

}  // namespace zelto::async
