#include "async/owner_thread.hpp"

#include <utility>

#include "async/blocking.hpp"

namespace zelto::async {

OwnerThread::OwnerThread(std::string name, Body body, Cell<int> endings)
    : runtime_(std::make_shared<Runtime>(RuntimeOptions{.name = std::move(name)})) {
  runtime_->spawn(run(std::move(body), progress_, std::move(endings))).detach("owner");
}

OwnerThread& OwnerThread::operator=(OwnerThread&& other) noexcept {
  if (this == &other) return *this;
  let_go();
  runtime_ = std::move(other.runtime_);
  progress_ = std::move(other.progress_);
  return *this;
}

Awaitable<> OwnerThread::run(Body body, std::shared_ptr<std::atomic<Progress>> progress, Cell<int> endings) {
  Progress end = Progress::failed;
  try {
    co_await std::exchange(body, nullptr)();
    end = Progress::ended;
  } catch (...) {  // whoever collects the owner tells of it
  }
  *progress = end;
  endings.update([](int& count) { ++count; });
}

/// The end of a thread is waited for by whoever drops it, so that happens where one may wait.
void OwnerThread::let_go() {
  if (runtime_) async::run_blocking([runtime = std::exchange(runtime_, nullptr)]() mutable { runtime.reset(); });
}

}  // namespace zelto::async
