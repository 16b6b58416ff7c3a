#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>

#include "async/awaitable.hpp"

namespace zelto::async {

/// Where one coroutine sleeps until somebody wakes it, from any thread. A wake-up that comes first is kept.
class Parker {
public:
  explicit Parker(Executor executor);
  ~Parker();
  Parker(const Parker&) = delete;
  Parker& operator=(const Parker&) = delete;

  void wake();

  /// Returns after a wake-up or at `deadline`; fails when the task is aborted.
  Awaitable<> park(std::optional<Instant> deadline);

private:
  struct State;
  std::shared_ptr<State> state_;
};

/// The coroutines that want to hear of a change. Whoever wants to wait joins first and looks then, so that no
/// change falls between the two.
class WatchList {
public:
  WatchList() = default;
  ~WatchList();
  WatchList(const WatchList&) = delete;
  WatchList& operator=(const WatchList&) = delete;

  void wake_all();

  /// One place in the list, held by the coroutine that waits.
  class Place {
  public:
    Place(WatchList& list, Parker& parker);
    ~Place();
    Place(const Place&) = delete;
    Place& operator=(const Place&) = delete;

  private:
    friend class WatchList;
    WatchList& list_;
    Parker& parker_;
    Place* previous_ = nullptr;
    Place* next_ = nullptr;
  };

private:
  std::mutex mutex_;
  Place* first_ = nullptr;
};

}  // namespace zelto::async
