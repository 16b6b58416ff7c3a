#include "session/status_snapshot.hpp"

#include <algorithm>

#include "async/blocking.hpp"
#include "session/update_gate.hpp"

namespace zelto::session {
namespace {

/// The session of the list that the status shows when there is no main session.
const SessionEntry* shown_entry(EngineSharedState& shared) {
  if (shared.status.session || shared.status.phase != Phase::ready) return nullptr;
  return find_active_session_entry(shared.sessions);
}

/// Only who watches can record.
void show_recording(SessionView& view, RecordingRegistry& recordings) {
  if (view.phase != Phase::active || !view.session) return;
  view.recording = recordings.recording_status_for_session(*view.session);
  view.recording_parts = recordings.recording_entry_texts(*view.session);
}

EngineStatus take_snapshot(EngineSharedState& shared, RecordingRegistry& recordings, const Moment& now) {
  forget_ended_password_session(shared);
  EngineStatus status = shared.status;
  const bool stopping = shared.stopping.is_raised();
  status.sessions = collect_agent_session_summaries(shared.sessions, recordings, stopping, now);
  if (const SessionEntry* entry = shown_entry(shared)) {
    apply_session_entry_to_status(status, *std::ranges::find(status.sessions, entry->id, &SessionSnapshot::id));
  }
  if (const auto last = status.session ? std::nullopt : recordings.current_recording_status()) {
    status.previous_recording = last;
  }
  if (status.support_code_expiry && now.instant >= *status.support_code_expiry) status.support_code.reset();
  if (stopping || shared.link.is_stopped()) status.show_stopped();
  if (session_phase_is_live(status.phase)) status.password_session = status.password_limit.countdown(now);
  return status;
}

}  // namespace

std::vector<SessionSnapshot> collect_agent_session_summaries(const SessionRegistry& sessions,
                                                             RecordingRegistry& recordings, bool stopping,
                                                             const Moment& now) {
  std::vector<SessionSnapshot> summaries;
  summaries.reserve(sessions.size());
  for (const SessionEntry& entry : sessions) {
    SessionSnapshot& summary = summaries.emplace_back(session_entry_summary(entry, now));
    show_recording(summary, recordings);
    if ((stopping || session_entry_has_ended(entry)) && summary.show_stopped()) entry.video->reset_video_delivery();
  }
  return summaries;
}

void forget_ended_password_session(EngineSharedState& shared) {
  const SessionEntry* entry = shown_entry(shared);
  if (session_phase_is_live(shared.status.phase) || (entry != nullptr && session_phase_is_live(entry->phase))) return;
  shared.status.password_limit = {};
}

async::Awaitable<EngineStatus> build_remote_status(EngineCore core) {
  auto shared = co_await core.shared->lock();
  EngineStatus status = take_snapshot(*shared, *core.recordings, Moment());
  shared.unlock();
  // Now and then this writes a file.
  co_await async::blocking([is_live = session_phase_is_live(status.phase)] { note_session_state(is_live); });
  co_return status;
}

}  // namespace zelto::session
