#include "session/media_owners.hpp"

#include <algorithm>
#include <system_error>

#include "base/error.hpp"

namespace zelto::session {
namespace {

constexpr std::ptrdiff_t most_peers = 128, most_colleagues = 64;

const char* thread_name(MediaOwnerKind kind) {
  return kind == MediaOwnerKind::peer ? "zelto-remote-peer" : "zelto-remote-colleague";
}

}  // namespace

void MediaOwnerRegistry::start(const async::StopFlag& cancel, MediaOwnerKind kind, const Uuid& owner_id,
                               std::size_t allowance, Body body) {
  const auto is_crowded = [&](const std::vector<Owner>& owners) {
    const auto same_kind = std::ranges::count(owners, kind, &Owner::kind);
    if (kind == MediaOwnerKind::colleague) return same_kind >= most_colleagues;
    const auto same_id =
        std::ranges::count_if(owners, [&](const Owner& owner) { return owner.kind == kind && owner.id == owner_id; });
    return same_kind >= most_peers || same_id > static_cast<std::ptrdiff_t>(allowance);
  };

  const char* refusal = nullptr;  // thrown outside the lock, which would count as broken
  {
    const auto owners = owners_.lock("Media owner registry unavailable");
    if (cancel.is_raised()) {
      refusal = "The connection was cancelled";
    } else if (!async::collect_owners(*owners, [](const Owner&) { return true; })) {
      refusal = "A prior media owner failed";
    } else if (is_crowded(*owners)) {
      refusal = "A prior media owner is still stopping";
    } else {
      try {
        owners->emplace_back(async::OwnerThread(thread_name(kind), std::move(body), endings_), kind, owner_id);
      } catch (const std::system_error&) {
        refusal = "Cannot start the remote media owner";
      }
    }
  }
  if (refusal != nullptr) throw EngineError(refusal);
}

void MediaOwnerRegistry::rename(const Uuid& owner_id, const Uuid& new_id) {
  const auto owners = owners_.lock("Media owner registry unavailable");
  const auto found = std::ranges::find(*owners, owner_id, &Owner::id);
  if (found != owners->end()) found->id = new_id;
}

async::Awaitable<> MediaOwnerRegistry::wait_for_prior(std::optional<Uuid> owner_id, Duration limit) {
  const auto is_wanted = [owner_id](const Owner& owner) {
    return owner.kind == MediaOwnerKind::peer && (!owner_id || owner.id == *owner_id);
  };
  return async::wait_for_owners<Owner>(owners_, endings_, is_wanted, limit,
                                       {"Media owner registry is unavailable", "A previous media owner failed",
                                        "The previous transport has not finished cleanup"});
}

async::Awaitable<> MediaOwnerRegistry::wait_for_all(Duration limit) {
  return async::wait_for_owners<Owner>(owners_, endings_, [](const Owner&) { return true; }, limit,
                                       {"Media owner registry unavailable", "A media owner failed during cleanup",
                                        "A media owner has not finished cleanup; quitting was postponed"});
}

}  // namespace zelto::session
