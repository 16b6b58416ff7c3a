/*
 * Keeps a guarded list of owner threads, at most one for a session, and hands out the handles that
 * lead to them. The first connection starts the owner, and later ones get the same handle until it
 * is closed. Closing raises a flag in the handle while the entry stays listed for the cleanup, and
 * endings_ tells finish_all when to look again.
 */
#include "features/files/file_owner_registry.hpp"

#include <algorithm>
#include <system_error>

#include "features/files/file_owner.hpp"
#include "session/requests/session_lookup.hpp"

namespace zelto::features {
namespace {

constexpr std::size_t command_queue_capacity = 128;
// Open owners do not count: with eight closed ones still listed a new session is refused, with
// seven it is not.
constexpr std::ptrdiff_t most_closed_owners = 8;
using Refusal = tl::unexpected<const char*>;

constexpr const char* unavailable = "File owner registry is unavailable";

}  // namespace

FileOwnerRegistry::Owner FileOwnerRegistry::start(const std::shared_ptr<session::Session>& session) {
  auto commands = async::make_queue<FileOwnerCommand>(command_queue_capacity);
  const auto handle = std::make_shared<FileOwnerHandle>(session, std::move(commands.sender));
  // A function object has to be copyable.
  const auto receiver = std::make_shared<async::QueueReceiver<FileOwnerCommand>>(std::move(commands.receiver));
  // The call moves the receiver out, so the body can run once. It holds its unfinished mark from
  // before the thread starts.
  const auto body = [handle, receiver, unfinished = unfinished_.begin()] {
    return run_file_owner(handle, std::move(*receiver), unfinished);
  };
  return {async::OwnerThread("zelto-file-owner", body, endings_), handle};
}

tl::expected<std::shared_ptr<FileOwnerHandle>, const char*> FileOwnerRegistry::find_or_start(
    std::vector<Owner>& owners, const std::shared_ptr<session::Session>& session) {
  if (!async::collect_owners(owners, [](const Owner&) { return true; })) {
    return Refusal("A file owner failed during cleanup");
  }
  const auto is_closed = [](const Owner& owner) { return owner.handle->closed.is_raised(); };
  const auto known = std::ranges::find(owners, session, [](const Owner& owner) { return owner.handle->session; });
  if (known != owners.end()) {
    // A closed owner is not replaced while it is listed, or two owners could work for one session
    // at once.
    if (is_closed(*known)) return Refusal("The accepted file peer changed or stopped");
    return known->handle;
  }
  // However many sessions run: each may have its own.
  if (std::ranges::count_if(owners, is_closed) >= most_closed_owners) {
    return Refusal("Previous file cleanup has not completed");
  }
  try {
    // The thread is started before the list grows, so one that cannot be created leaves no entry
    // behind.
    return owners.emplace_back(start(session)).handle;
  } catch (const std::system_error&) {
    return Refusal("Cannot start the file owner");
  }
}

std::shared_ptr<FileOwnerHandle> FileOwnerRegistry::start_file_owner(const std::shared_ptr<session::Session>& session) {
  require(session->may_continue(), "File permission has expired");
  // The lock lasts until this statement ends, so two connections of one session cannot both start
  // an owner. A refusal comes back as a value and is thrown after the lock is gone.
  const auto found = find_or_start(*owners_.lock(unavailable), session);
  if (!found) throw EngineError(found.error());
  return *found;
}

std::shared_ptr<FileOwnerHandle> FileOwnerRegistry::find_active_file_owner(const session::Session& session) {
  std::shared_ptr<FileOwnerHandle> found;
  {
    const auto owners = owners_.lock(unavailable);
    for (const Owner& owner : *owners) {
      // A closed owner that still lives is found too; require_file_transfer_permission turns it
      // down afterwards.
      if (owner.lives() && owner.handle->session.get() == &session) found = owner.handle;
    }
  }
  require(found != nullptr, "File permission is not active");
  return found;
}

async::Awaitable<> FileOwnerRegistry::finish_all(Duration limit) {
  {
    const auto owners = owners_.lock(unavailable);
    // Every flag is raised before the wait begins, so the owners clean up side by side within one
    // limit.
    for (const Owner& owner : *owners) owner.handle->closed.raise();
  }
  co_await async::wait_for_owners<Owner>(
      owners_, endings_, [](const Owner&) { return true; }, limit,
      {unavailable, "A file owner failed during cleanup", "File cleanup is still pending; quitting was postponed"});
}

async::Awaitable<std::shared_ptr<FileOwnerHandle>> require_file_transfer_permission(const session::EngineCore& core,
                                                                                    Uuid consent) {
  const auto session = co_await session::resolve_file_session(core, consent);
  auto owner = core.part<FileOwnerRegistry>()->find_active_file_owner(*session);
  require(owner->permission_is_active(), "File transfer permission has expired");
  co_return owner;
}

}  // namespace zelto::features
