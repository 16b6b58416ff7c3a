#include "session/view/status_snapshot.hpp"

#include <algorithm>
#include <chrono>

#include "async/blocking.hpp"
#include "session/update_gate.hpp"

namespace zelto::session {
namespace {

/// Only who watches can record.
void show_recording(SessionView& view, RecordingRegistry& recordings) {
  if (view.phase != Phase::active || !view.session) return;
  view.recording = recordings.recording_status_for_session(*view.session);
  view.recording_parts = recordings.recording_entry_texts(*view.session);
}

/// The session of the list that the status shows when there is no main session.
const SessionEntry* shown_entry(EngineSharedState& shared) {
  if (shared.status.session || shared.status.phase != Phase::ready) return nullptr;
  return find_active_session_entry(shared.sessions);
}

EngineStatus take_snapshot(EngineSharedState& shared, RecordingRegistry& recordings, const Moment& now) {
  EngineStatus status = shared.status;
  const bool stopping = shared.stopping.is_raised();
  for (const SessionEntry& entry : shared.sessions) {
    SessionSnapshot& summary = status.sessions.emplace_back(session_entry_summary(entry, now));
    show_recording(summary, recordings);
    if (stopping || session_entry_has_ended(entry)) summary.show_stopped();
  }
  if (session_phase_is_live(status.phase)) status.password_session = status.password_limit.countdown(now);
  if (const SessionEntry* entry = shown_entry(shared)) {
    apply_session_entry_to_status(status, *std::ranges::find(status.sessions, entry->id, &SessionSnapshot::id));
  }
  if (const auto last = status.session ? std::nullopt : recordings.current_recording_status()) {
    status.previous_recording = last;
  }
  if (status.support_code_expiry && now.instant >= *status.support_code_expiry) status.support_code.reset();
  if (stopping || shared.link.is_stopped()) status.show_stopped();
  return status;
}

}  // namespace

async::Awaitable<EngineStatus> build_remote_status(EngineCore core) {
  const auto shared = co_await core.shared->lock();
  // People compare it with the clock that they see.
  co_return take_snapshot(*shared, *core.recordings, {.unix_time = unix_seconds()});
}

async::Awaitable<> tell_other_engines(EngineCore core) {
  while (true) {
    const EngineStatus status = co_await build_remote_status(core);
    co_await async::blocking([is_live = session_phase_is_live(status.phase)] { note_session_state(is_live); });
    co_await take(core.account->clock.after(std::chrono::seconds(1)));
  }
}

}  // namespace zelto::session
