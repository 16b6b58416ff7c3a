#pragma once

#include <deque>
#include <map>
#include <optional>

#include "base/clock.hpp"
#include "base/uuid.hpp"
#include "wire/service_records.hpp"

namespace zelto::registration {

/// Which sessions wait for their relays. A lease may be asked for before the session is accepted, and is kept until
/// then.
class RelayRequests {
public:
  /// Asked for ahead of the acceptance.
  void mark_early(const Uuid& session, BootInstant now) { early_.insert_or_assign(session, now); }
  bool has_room_for_early() const { return early_.size() < 32; }
  bool is_early(const Uuid& session) const { return early_.contains(session); }

  void park(const Uuid& session, wire::IceLease lease) { leases_.insert_or_assign(session, std::move(lease)); }
  std::optional<wire::IceLease> take_parked(const Uuid& session);

  void forget(const Uuid& session);
  void forget_old(BootInstant now);

  /// The oldest early request that has no lease yet, which is forgotten. Nothing when there is none.
  std::optional<Uuid> take_refused();

  void enqueue(const Uuid& session) { queue_.push_back(session); }
  std::optional<Uuid> take_queued();

private:
  std::map<Uuid, BootInstant> early_;
  std::map<Uuid, wire::IceLease> leases_;
  std::deque<Uuid> queue_;
};

}  // namespace zelto::registration
