/*
 * Ends the runtimes and then the blocking pool against one common deadline, and remembers that
 * work has ended.
 */
#include "async/end_of_process.hpp"

#include <unistd.h>

#include <atomic>

namespace zelto::async {
namespace {

std::atomic<bool> has_ended = false;
std::atomic<pid_t> process_of_work = 0;  // 0 until it is noted

}  // namespace

void note_process_of_work() {
  process_of_work = ::getpid();
}

void end_all_work(Duration limit) {
  if (has_all_work_ended()) return;
  has_ended = true;
  const Instant deadline = SteadyClock::now() + limit;
  detail::end_all_runtimes(deadline);
  detail::end_blocking_pool(deadline);
}

bool has_all_work_ended() {
  const pid_t process = process_of_work;
  // A forked child inherits the noted number but has another of its own, so it counts as ended.
  return has_ended || (process != 0 && process != ::getpid());
}

}  // namespace zelto::async
