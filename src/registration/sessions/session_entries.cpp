/*
 * Carries changes of the session records over into the state that the application reads, and
 * queues a repeated request when a host has gone. A hosted session is shown in the status itself,
 * a requested one in its entry of the list, so most functions first choose between the two by
 * is_host. Changes are made inside an update callback, and what a caller needs to know is carried
 * out of it in a local variable.
 */
#include "registration/sessions/session_entries.hpp"

#include <algorithm>
#include <chrono>

#include "base/error.hpp"
#include "registration/sessions/renewal_policy.hpp"
#include "session/view/status_update.hpp"

namespace zelto::registration {
namespace {

using session::EngineSharedState;
using session::Phase;
using session::SessionEntry;

/// Gives a view of a session, in the list or in the status, what the record knows.
void show_session(session::SessionView& view, session::SessionLink& link, const PeerSessionRecord& record) {
  view.session = view.consent = record.peer_id;
  view.joined_session = record.is_colleague && !record.is_host;
  view.switched = record.switched;
  view.peer_features.clear();
  // The old queues are closed before the link gets the new session, so nothing queued for the
  // earlier one is left open under it.
  link.close_queues();
  link.session = record.session;
  // The view takes over the flag of the record, so one raise reaches whoever watches either.
  link.stop = record.stop.flag();
  link.renewal_not_before = SteadyClock::now() + between_renewals;
}

void show_hosted_session(EngineSharedState& shared, const PeerSessionRecord& record) {
  shared.status.session = record.peer_id;
  shared.status.password_limit = {};
  shared.follow_session_change();
  show_session(shared.status, shared.link, record);
}

void show_requested_session(EngineSharedState& shared, const PeerSessionRecord& record, const Uuid& id) {
  SessionEntry* entry = find_session_entry(shared.sessions, id);
  // The entry may have been ended or removed while the connection was being made; then nothing of
  // it is changed.
  require(entry != nullptr && !entry->ended, "This session has already closed");
  show_session(*entry, entry->link, record);
  restart_session_entry_clock(*entry);
  entry->video->begin_video_delivery(record.peer_id);
}

}  // namespace

// The entry is taken out of the list first, so a second call with the same id finds none and
// records no further refusal. The message is copied, not moved, because up to three places use it.
async::Awaitable<> fail_outgoing_session(const Registration& registration, Uuid id, std::string message) {
  co_await update_engine_status(registration.core, registration.generation, [&](EngineSharedState& shared) {
    if (auto entry = remove_session_entry(shared.sessions, id)) {
      // Whoever ends a running session here is refused nothing.
      const bool has_run = entry->phase == Phase::active || (entry->ended && entry->received > 0);
      if (!has_run) shared.status.last_refusal = {entry->peer, message, unix_seconds()};
      close_session_entry(*entry, message);
    }
    // A hosted session, or a phase other than ready, keeps its own message.
    if (shared.status.phase == Phase::ready && !shared.status.session) shared.status.message = message;
  });
}

async::Awaitable<> bind_session_record(const Registration& registration, const PeerSessionRecord& record,
                                       std::optional<Uuid> entry) {
  // False when the registration is no longer the current one. The record is then stopped before
  // the throw, so that its work does not go on without a place where it is shown.
  const bool is_current =
      co_await update_engine_status(registration.core, registration.generation, [&](EngineSharedState& shared) {
        if (record.is_host) {
          show_hosted_session(shared, record);
        } else {
          show_requested_session(shared, record, entry.value_or(record.peer_id));
        }
      });
  if (is_current) co_return;
  record.stop.flag().raise();
  throw EngineError("The connection was cancelled");
}

void show_ready(session::EngineStatus& status, std::string message) {
  status.phase = Phase::ready;
  status.message = std::move(message);
  status.session.reset();
  status.peer.reset();
  status.requester.reset();
}

async::Awaitable<bool> is_shown_as_active(const RegistrationState& state, const PeerSessionRecord& record) {
  // Stays false when the update does not run the callback, and when a requested session has no
  // entry any more.
  bool is_active = false;
  co_await state.update([&](EngineSharedState& shared) {
    const SessionEntry* entry = record.is_host ? nullptr : find_session_entry(shared.sessions, record.peer_id);
    is_active =
        record.is_host ? shared.status.phase == Phase::active : entry != nullptr && session_entry_is_active(*entry);
  });
  co_return is_active;
}

// True also when the entry was in the queue already. Without an entry, or without a remembered
// request for its peer, nothing is changed and the result is false.
async::Awaitable<bool> queue_ask_again(RegistrationState& state, Uuid entry, std::optional<LinkId> given_up,
                                       bool has_host_left) {
  const BootInstant now = state.now().instant;
  bool is_queued = false;
  co_await state.update([&](EngineSharedState& shared) {
    SessionEntry* found = find_session_entry(shared.sessions, entry);
    if (found == nullptr) return;
    const auto remembered = state.line.remembered_codes.find(found->peer);
    if (remembered == state.line.remembered_codes.end()) return;
    is_queued = true;
    shared.status.reconnecting = found->reconnecting = true;
    shared.status.reconnect_failed = found->reconnect_failed = false;
    found->phase = Phase::outgoing;
    found->message = "Reconnecting… the computer went away; asking again";

    if (state.is_asking_again(found->id)) return;  // this was one attempt of several
    // Copied into the queue, so the remembered request is still there when the host goes away
    // again.
    const auto& [code, unattended] = remembered->second;
    state.line.ask_again_queue.push_back(
        {{code, found->id, found->peer, unattended}, now, std::nullopt, given_up, has_host_left});
    // try_emplace keeps a time that is already there. Queued at 0 s and again at 45 s, the start
    // stays 0 s; queued again at 70 s it becomes 70 s, as 60 s or more have gone by.
    BootInstant& since = state.line.ask_again_since.try_emplace(found->peer, now).first->second;
    if (now - since >= std::chrono::seconds(60)) since = now;
  });
  co_return is_queued;
}

bool is_reconnecting(const RegistrationState& state) {
  return !state.resumed_sessions.empty() || !state.line.ask_again_queue.empty();
}

}  // namespace zelto::registration
