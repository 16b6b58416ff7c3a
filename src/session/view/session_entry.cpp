#include "session/view/session_entry.hpp"

namespace zelto::session {

SessionEntry::SessionEntry(std::uint32_t connection) {
  id = Uuid::random();
  peer = device = connection;
  phase = Phase::outgoing;
  message = "Checking the remote device identity";
  started_at = unix_seconds();
}

bool session_entry_is_active(const SessionEntry& entry) {
  return entry.phase == Phase::active && !session_entry_has_ended(entry);
}

bool session_entry_has_ended(const SessionEntry& entry) {
  return entry.ended || entry.link.is_stopped();
}

void close_session_entry(SessionEntry& entry, std::string_view message) {
  entry.ended = true;
  entry.link.close();
  entry.video->reset_video_delivery();
  entry.revoke_grants();
  entry.phase = Phase::closing;
  entry.message = message;
}

void restart_session_entry_clock(SessionEntry& entry, BootInstant now) {
  entry.received = 0;
  entry.flow = PictureFlow(now);
  entry.password_limit.end.reset();
}

void update_received_pictures(SessionEntry& entry, std::uint64_t pictures, BootInstant now) {
  entry.received = pictures;
  entry.flow.update(pictures, now);
}

SessionSnapshot session_entry_summary(const SessionEntry& entry, const Moment& now) {
  SessionSnapshot summary = entry;
  summary.quality = entry.flow.quality(now.instant);
  summary.password_session = entry.password_limit.countdown(now);
  return summary;
}

}  // namespace zelto::session
