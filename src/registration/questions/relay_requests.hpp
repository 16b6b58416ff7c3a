#pragma once

#include <deque>
#include <map>
#include <optional>

#include "base/clock.hpp"
#include "wire/link_id.hpp"
#include "wire/service_records.hpp"

namespace zelto::registration {

using wire::LinkId;

/// Which sessions wait for their relays. A lease may be asked for before the session is accepted, and is kept until
/// then.
class RelayRequests {
public:
  /// Asked for ahead of the acceptance.
  void mark_early(const LinkId& session, BootInstant now) { early_.insert_or_assign(session, now); }
  bool has_room_for_early() const { return early_.size() < 32; }
  bool is_early(const LinkId& session) const { return early_.contains(session); }

  void park(const LinkId& session, wire::IceLease lease) { leases_.insert_or_assign(session, std::move(lease)); }
  std::optional<wire::IceLease> take_parked(const LinkId& session);

  void forget(const LinkId& session);
  void forget_old(BootInstant now);

  /// The oldest early request that has no lease yet, which is forgotten. Nothing when there is none.
  std::optional<LinkId> take_refused();

  void enqueue(const LinkId& session) { queue_.push_back(session); }
  std::optional<LinkId> take_queued();

private:
  std::map<LinkId, BootInstant> early_;
  std::map<LinkId, wire::IceLease> leases_;
  std::deque<LinkId> queue_;
};

}  // namespace zelto::registration
