#include "async/end_of_process.hpp"

#include <atomic>

namespace zelto::async {
namespace {

std::atomic<bool> has_ended = false;

}  // namespace

void end_all_work(Duration limit) {
  has_ended = true;
  const Instant deadline = SteadyClock::now() + limit;
  detail::end_all_runtimes(deadline);
  detail::end_blocking_pool(deadline);
}

bool has_all_work_ended() {
  return has_ended;
}

}  // namespace zelto::async
