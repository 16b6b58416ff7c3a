#include "registration/questions/relay_requests.hpp"

#include <chrono>
#include <utility>

namespace zelto::registration {

std::optional<wire::IceLease> RelayRequests::take_parked(const LinkId& session) {
  auto parked = leases_.extract(session);
  if (parked.empty()) return std::nullopt;
  early_.erase(session);
  return std::move(parked.mapped());
}

void RelayRequests::forget(const LinkId& session) {
  early_.erase(session);
  leases_.erase(session);
}

void RelayRequests::forget_old(BootInstant now) {
  std::erase_if(early_, [&](const auto& asked) { return now - asked.second >= std::chrono::seconds(120); });
  std::erase_if(leases_, [&](const auto& parked) { return !early_.contains(parked.first); });
}

std::optional<LinkId> RelayRequests::take_refused() {
  std::optional<std::pair<LinkId, BootInstant>> oldest;
  for (const auto& [session, asked_at] : early_) {
    if (!leases_.contains(session) && (!oldest || asked_at < oldest->second)) oldest = {session, asked_at};
  }
  if (!oldest) return std::nullopt;
  early_.erase(oldest->first);
  return oldest->first;
}

std::optional<LinkId> RelayRequests::take_queued() {
  if (queue_.empty()) return std::nullopt;
  const LinkId session = queue_.front();
  queue_.pop_front();
  return session;
}

}  // namespace zelto::registration
