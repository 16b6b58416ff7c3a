#pragma once

#include <algorithm>
#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "async/awaitable.hpp"
#include "async/cell.hpp"
#include "async/mutex.hpp"
#include "async/race.hpp"
#include "async/runtime.hpp"

namespace zelto::async {

/// A thread that lasts as long as its one job, which may wait. Dropping it aborts the job.
class OwnerThread {
public:
  using Body = std::function<Awaitable<>()>;

  /// `endings` changes when the job is over. Throws a `std::system_error` when the system has no thread to give.
  OwnerThread(std::string name, Body body, Cell<int> endings);
  OwnerThread(OwnerThread&&) = default;
  OwnerThread& operator=(OwnerThread&& other) noexcept;
  ~OwnerThread() { let_go(); }

  bool lives() const { return *progress_ == Progress::runs; }
  bool has_failed() const { return *progress_ == Progress::failed; }

private:
  enum class Progress { runs, ended, failed };

  static Awaitable<> run(Body body, std::shared_ptr<std::atomic<Progress>> progress, Cell<int> endings);
  void let_go();

  std::shared_ptr<Runtime> runtime_;
  std::shared_ptr<std::atomic<Progress>> progress_ = std::make_shared<std::atomic<Progress>>(Progress::runs);
};

/// Takes out what has ended, up to the first one that failed. False when there was one.
template <class Owner, class Wanted>
bool collect_owners(std::vector<Owner>& owners, const Wanted& wanted) {
  for (auto owner = owners.begin(); owner != owners.end();) {
    if (owner->lives() || !wanted(*owner)) {
      ++owner;
      continue;
    }
    const bool failed = owner->has_failed();
    owner = owners.erase(owner);
    if (failed) return false;
  }
  return true;
}

/// What a person reads when the end of owners cannot be waited for.
struct OwnerSentences {
  const char* unavailable;
  const char* failed;
  const char* late;
};

/// Waits until none of the wanted owners lives, and collects them.
template <class Owner>
Awaitable<> wait_for_owners(Guarded<std::vector<Owner>>& owners, Cell<int> endings,
                            std::function<bool(const Owner&)> wanted, Duration limit, OwnerSentences sentences) {
  auto changes = endings.changes();
  auto late = after(limit);
  while (true) {
    bool waits = false;
    bool is_sound = true;
    {
      const auto all = owners.lock(sentences.unavailable);
      waits = std::ranges::any_of(*all, [&](const Owner& owner) { return owner.lives() && wanted(owner); });
      if (!waits) is_sound = collect_owners(*all, wanted);
    }
    require(is_sound, sentences.failed);
    if (!waits) co_return;
    const auto ready = co_await race(changes, late);
    require(ready.index() == 0, sentences.late);
  }
}

}  // namespace zelto::async
