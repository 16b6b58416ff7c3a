#include "media/capture_worker.hpp"

#include <chrono>
#include <system_error>
#include <utility>

#include "async/threads.hpp"
#include "base/error.hpp"
#include "media/capture_thread.hpp"
#include "media/display_selection.hpp"

namespace zelto::media {
namespace {

constexpr std::chrono::seconds longest_start{10};
constexpr std::chrono::seconds longest_stop{3};
constexpr const char* broken_owner = "Display capture owner failed";

}  // namespace

CaptureWorker start_capture_worker(std::shared_ptr<platform::Seat> seat, const DisplayInfo& target) {
  CaptureWorker worker;
  worker.stop_ = std::make_shared<std::atomic<bool>>(false);
  worker.slot_ = std::make_shared<FrameSlot>();
  worker.shown_.set(display_selection_id(target));
  std::promise<std::optional<std::string>> started;
  std::future<std::optional<std::string>> start = started.get_future();
  std::packaged_task body([context = CaptureThreadContext{std::move(seat), target, std::move(started), worker.slot_,
                                                          worker.stop_, worker.shown_}]() mutable {
    async::name_this_thread("zelto-display-capture");
    async::leave_signals_to_application();
    const auto slot = context.slot;
    try {
      return run_display_capture_thread(std::move(context));
    } catch (...) {
      // Whoever shows the pictures would wait for the next one for ever.
      slot->publish_capture_error(CaptureError::failed(broken_owner));
      throw;
    }
  });
  worker.result_ = body.get_future();
  try {
    worker.thread_ = std::thread(std::move(body));
  } catch (const std::system_error& failure) {
    throw EngineError(failure.code().message());
  }

  std::optional<std::string> failure = "Display capture initialization timed out";
  if (start.wait_for(longest_start) == std::future_status::ready) {
    try {
      failure = start.get();
    } catch (const std::future_error&) {
      // The thread ended without a word.
    }
  }
  if (failure) throw EngineError(*failure);
  return worker;
}

CaptureWorker& CaptureWorker::operator=(CaptureWorker&& other) noexcept {
  CaptureWorker old = std::move(*this);
  stop_ = std::move(other.stop_);
  slot_ = std::move(other.slot_);
  shown_ = std::move(other.shown_);
  result_ = std::move(other.result_);
  thread_ = std::move(other.thread_);
  return *this;
}

CaptureWorker::~CaptureWorker() {
  if (!thread_.joinable()) return;
  revoke();
  thread_.detach();
}

void CaptureWorker::revoke() {
  *stop_ = true;
  slot_->publish_capture_error({CaptureError::Kind::stopped});
}

std::optional<std::string> CaptureWorker::stop_capture_worker() {
  revoke();
  if (!thread_.joinable()) return std::nullopt;
  if (result_.wait_for(longest_stop) != std::future_status::ready) {
    thread_.detach();
    return "The display capture owner did not stop promptly; frame delivery has been revoked";
  }
  thread_.join();
  try {
    return result_.get();
  } catch (...) {
    return broken_owner;
  }
}

}  // namespace zelto::media
