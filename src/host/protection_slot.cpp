#include "host/protection_slot.hpp"

#include <chrono>
#include <utility>

#include "async/blocking.hpp"

namespace zelto::host {
namespace {

using Started = platform::Result<std::unique_ptr<platform::Protection>>;

constexpr std::chrono::seconds patience{2};

/// Runs the job on a thread that may hang. The result is ready when nothing is left of what the job gave up.
template <class Job>
std::future<void> run_aside(Job job) {
  const auto task = std::make_shared<std::packaged_task<void()>>(std::move(job));
  std::future<void> end = task->get_future();
  async::run_blocking([task] { (*task)(); });
  return end;
}

/// A report that nobody waits for any more ends here, and the protection with it.
void start_and_report(const ProtectionSlot::Start& start, std::unique_ptr<std::promise<Started>> report) {
  report->set_value(start());
}

}  // namespace

tl::expected<void, EngineError> ProtectionSlot::set_protection_thread(bool on) {
  if (on == is_on()) return {};
  end();
  if (!on) return {};
  const tl::unexpected<EngineError> did_not_start(EngineError("The protection did not start"));
  if (!has_ended()) return did_not_start;

  auto report = std::make_unique<std::promise<Started>>();
  std::future<Started> starting = report->get_future();
  ending_ =
      run_aside([start = start_, report = std::move(report)]() mutable { start_and_report(start, std::move(report)); });
  if (starting.wait_for(patience) != std::future_status::ready) return did_not_start;
  try {
    Started started = starting.get();
    if (!started) return did_not_start;
    protection_ = std::move(*started);
    return {};
  } catch (const std::exception&) {
    return did_not_start;
  }
}

void ProtectionSlot::end() {
  if (!protection_) return;
  ending_ = run_aside([protection = std::move(protection_)]() mutable { protection = nullptr; });
  has_ended();
}

bool ProtectionSlot::has_ended() {
  return !ending_.valid() || ending_.wait_for(patience) == std::future_status::ready;
}

}  // namespace zelto::host
