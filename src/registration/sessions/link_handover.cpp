#include "registration/sessions/link_handover.hpp"

#include <algorithm>
#include <chrono>

#include "registration/sessions/renewal_policy.hpp"

namespace zelto::registration {
namespace {

constexpr std::chrono::seconds ten_years(315'360'000);

/// The new connection stops the one before when it takes over.
bool can_go_back(const PeerSessionRecord& record) {
  return !record.stop_requested && !record.is_stopped() && record.previous_link &&
         record.previous_link->flags.may_carry();
}

PeerSessionRecord* find_renewing(SessionLine& line, const LinkId& session_id) {
  const auto is_wanted = [&](const PeerSessionRecord& record) {
    return record.session_id() == session_id && can_go_back(record);
  };
  if (line.main_session && is_wanted(*line.main_session)) return &*line.main_session;
  const auto found = std::ranges::find_if(line.further_sessions, is_wanted);
  return found == line.further_sessions.end() ? nullptr : &*found;
}

void go_back(PeerSessionRecord& record) {
  PeerLink failed = std::exchange(record.link, *std::exchange(record.previous_link, std::nullopt));
  failed.flags.hold_end.set(true);  // first, or its end would be that of the session
  failed.flags.stop.raise();
  record.link.flags.hold_end.set(false);
  record.pending_signals.clear();
  record.binding.reset();
  record.forget_renewal_attempt();
}

}  // namespace

void start_peer_link_handover(PeerSessionRecord& record, const LinkId& session_id, BootInstant now) {
  PeerLink replaced = std::exchange(record.link, PeerLink{session_id, now});
  replaced.flags.hold_end.set(true);
  if (record.previous_link && !record.previous_link->flags.done.is_raised()) {
    replaced.flags.stop.raise();  // an attempt that never took over
  } else {
    record.previous_link = std::move(replaced);
  }
  record.pending_signals.clear();
  record.stop_requested = false;
  record.binding.reset();
  record.forget_renewal_attempt();
  record.linked_at = now;
  record.consent_at = now;
}

std::optional<Uuid> adopt_renewed_peer_transport(SessionLine& line, const LinkId& session_id, bool renew_again,
                                                 BootInstant now) {
  PeerSessionRecord* record = find_renewing(line, session_id);
  if (record == nullptr) return std::nullopt;
  go_back(*record);
  if (renew_again) {
    record_renewal_step(*record, RenewalDecision::Retry, now);
  } else {
    record->linked_at = now + ten_years;
  }
  return session_id;
}

bool keep_peer_session_if_usable(PeerSessionRecord& record) {
  if (can_go_back(record)) go_back(record);
  record.forget_renewal_attempt();
  return record.is_launched() && !record.link.flags.done.is_raised() && !record.binding && !record.stop_requested &&
         !record.is_stopped() && record.peer_ticket;
}

void drop_previous_peer_link(PeerSessionRecord& record, const LinkId& session_id) {
  if (record.previous_link && record.previous_link->session_id == session_id) record.previous_link.reset();
}

}  // namespace zelto::registration
