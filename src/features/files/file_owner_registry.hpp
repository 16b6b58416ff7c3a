#pragma once

#include <chrono>
#include <memory>
#include <vector>

#include "async/owner_thread.hpp"
#include "async/unfinished.hpp"
#include "features/files/file_owner_handle.hpp"
#include "session/engine_core.hpp"

namespace zelto::features {

/// The owners of the files that the sessions of an engine exchange: `core.part<FileOwnerRegistry>()`. Failures are
/// thrown as `EngineError`.
class FileOwnerRegistry {
public:
  explicit FileOwnerRegistry(const session::EngineCore& core) : unfinished_(core.unfinished) {}

  /// The owner for this session, started with its first connection and shared by the later ones.
  std::shared_ptr<FileOwnerHandle> start_file_owner(const std::shared_ptr<session::Session>& session);

  std::shared_ptr<FileOwnerHandle> find_active_file_owner(const session::Session& session);

  /// Ends all of them, and waits until nothing is left of files that did not arrive.
  async::Awaitable<> finish_all(Duration limit = std::chrono::seconds(25));

private:
  struct Owner : async::OwnerThread {
    Owner(async::OwnerThread thread, std::shared_ptr<FileOwnerHandle> handle)
        : async::OwnerThread(std::move(thread)), handle(std::move(handle)) {}

    std::shared_ptr<FileOwnerHandle> handle;
  };

  /// The owner, or the sentence of a refusal.
  tl::expected<std::shared_ptr<FileOwnerHandle>, const char*> find_or_start(
      std::vector<Owner>& owners, const std::shared_ptr<session::Session>& session);
  Owner start(const std::shared_ptr<session::Session>& session);

  const async::Unfinished unfinished_;
  async::Guarded<std::vector<Owner>> owners_;
  async::Cell<int> endings_;  // changes whenever an owner ends
};

/// The way to the files of a session in which the host allows them, by the id of the accepted connection.
async::Awaitable<std::shared_ptr<FileOwnerHandle>> require_file_transfer_permission(const session::EngineCore& core,
                                                                                    Uuid consent);

}  // namespace zelto::features
