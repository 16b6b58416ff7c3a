#include "async/blocking.hpp"

#include <condition_variable>
#include <cstddef>
#include <deque>
#include <mutex>
#include <thread>

#include "async/threads.hpp"

namespace zelto::async {
namespace {

/// Threads that come when jobs wait for one, and go when they stayed idle.
class BlockingPool {
public:
  void run(std::function<void()> job) {
    const std::lock_guard lock(mutex_);
    jobs_.push_back(std::move(job));
    if (jobs_.size() > idle_ && threads_ < most_threads) {
      try {
        std::thread([this] { work(); }).detach();
        ++threads_;
      } catch (const std::system_error&) {
        // The threads that exist will come to it. Without any, the job is dropped, which its waiter sees.
        if (threads_ == 0) jobs_.pop_back();
      }
    }
    changed_.notify_one();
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
      const bool has_job = changed_.wait_for(lock, idle_time, [&] { return !jobs_.empty(); });
      --idle_;
      if (!has_job) break;
      std::function<void()> job = std::move(jobs_.front());
      jobs_.pop_front();
      lock.unlock();
      job();
      job = nullptr;
      lock.lock();
    }
    --threads_;
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<std::function<void()>> jobs_;
  std::size_t idle_ = 0;
  std::size_t threads_ = 0;
};

}  // namespace

void run_blocking(std::function<void()> job) {
  // Never destroyed: a job may still run when the process ends.
  static BlockingPool* const pool = new BlockingPool;
  pool->run(std::move(job));
}

}  // namespace zelto::async
