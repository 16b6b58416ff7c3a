#include "registration/sessions/peer_session_record.hpp"

#include <chrono>

namespace zelto::registration {

bool PeerSessionRecord::renewed_within_30s(BootInstant now) const {
  if (is_stopped() || (is_host && consent != Consent::accepted)) return false;
  return consent_at ? now - *consent_at < std::chrono::seconds(30) : !is_host;
}

bool PeerSessionRecord::waits_too_long(BootInstant now) const {
  if (is_launched()) return false;
  if (consent_at) return now - *consent_at >= std::chrono::seconds(30);
  return consent == Consent::asking && now - started_at >= std::chrono::seconds(90);
}

bool PeerSessionRecord::request_peer_stop() {
  stop.flag().raise();
  return !std::exchange(stop_requested, true);
}

void PeerSessionRecord::set_peer_ticket(wire::DeviceTicket ticket) {
  if (session) session->set_peer_expiry(ticket.expires_at);
  peer_ticket = std::move(ticket);
}

std::vector<session::SessionSummary> summarize_session_states(const std::vector<PeerSessionRecord>& records) {
  using session::Phase;
  std::vector<session::SessionSummary> summaries;
  summaries.reserve(records.size());
  for (const PeerSessionRecord& record : records) {
    const Phase running = record.is_launched() ? Phase::active : Phase::connecting;
    summaries.push_back({record.session_id(), record.peer_connection_id, record.grants.control,
                         record.consent == Consent::asking ? Phase::asking : running});
  }
  return summaries;
}

}  // namespace zelto::registration
