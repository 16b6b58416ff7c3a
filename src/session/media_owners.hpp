#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "async/awaitable.hpp"
#include "async/cell.hpp"
#include "async/mutex.hpp"
#include "async/runtime.hpp"
#include "async/stop_flag.hpp"
#include "base/uuid.hpp"

namespace zelto::session {

enum class MediaOwnerKind { peer, colleague };

/// The threads that carry the connections of sessions: one for each connection, until it has ended with all that it
/// made. Failures are thrown as `EngineError`.
class MediaOwnerRegistry {
public:
  using Body = std::function<async::Awaitable<>()>;

  ~MediaOwnerRegistry();

  /// Runs `body` on a thread of its own. `allowance` tells how many owners with the same id may still live.
  void start(const async::StopFlag& cancel, MediaOwnerKind kind, const Uuid& owner_id, std::size_t allowance,
             Body body);

  /// An owner that was started before anybody knew for which session is known by that session's id from now on.
  void rename(const Uuid& owner_id, const Uuid& new_id);

  /// Waits until no peer owner lives, or none with this id.
  async::Awaitable<> wait_for_prior(std::optional<Uuid> owner_id, Duration limit = std::chrono::seconds(25));

  /// Waits until every owner has ended.
  async::Awaitable<> wait_for_all(Duration limit = std::chrono::seconds(25));

private:
  enum class Progress { runs, ended, failed };
  struct Owner {
    MediaOwnerKind kind;
    Uuid id;
    std::shared_ptr<async::Runtime> runtime;
    std::shared_ptr<std::atomic<Progress>> progress = std::make_shared<std::atomic<Progress>>(Progress::runs);

    bool lives() const { return *progress == Progress::runs; }
  };
  using Wanted = std::function<bool(const Owner&)>;
  struct Sentences {
    const char* unavailable;
    const char* failed;
    const char* late;
  };

  static async::Awaitable<> run(Body body, std::shared_ptr<std::atomic<Progress>> progress, async::Cell<int> endings);
  static bool collect(std::vector<Owner>& owners, const Wanted& wanted);
  async::Awaitable<> wait_until_ended(Wanted wanted, Duration limit, Sentences sentences);

  async::Guarded<std::vector<Owner>> owners_;
  async::Cell<int> endings_;  // changes whenever an owner ends
};

}  // namespace zelto::session
