#pragma once

#include <optional>
#include <vector>

#include "async/owner_thread.hpp"
#include "async/stop_flag.hpp"
#include "base/uuid.hpp"

namespace zelto::session {

enum class MediaOwnerKind { peer, colleague };

/// The threads that carry the connections of sessions: one for each connection, until it has ended with all that it
/// made. Failures are thrown as `EngineError`.
class MediaOwnerRegistry {
public:
  using Body = async::OwnerThread::Body;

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
  struct Owner : async::OwnerThread {
    Owner(async::OwnerThread thread, MediaOwnerKind kind, const Uuid& id)
        : async::OwnerThread(std::move(thread)), kind(kind), id(id) {}

    MediaOwnerKind kind;
    Uuid id;
  };

  async::Guarded<std::vector<Owner>> owners_;
  async::Cell<int> endings_;  // changes whenever an owner ends
};

}  // namespace zelto::session
