/*
 * Holds sessions to their time limits and has their connections renewed. The end is checked first:
 * a session that was stopped before its launch, waits too long or has passed its longest time is
 * withdrawn and forgotten. Further sessions that go on are then examined for renewal, which is
 * asked for with a Restart message. Both checks leave held sessions alone. A renewal can also be
 * ordered by command, apart from these rounds.
 */
#include <fmt/format.h>

#include <algorithm>
#include <chrono>

#include "platform/log.hpp"
#include "registration/handlers.hpp"
#include "registration/sessions/failed_renewal.hpp"
#include "registration/sessions/renewal_policy.hpp"
#include "registration/sessions/session_end.hpp"

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;
using session::EngineSharedState;
using session::SessionEntry;

/// True when the session had come to its end.
async::Awaitable<bool> end_when_due(RegistrationState& state, PeerSessionRecord& record) {
  const BootInstant now = state.now().instant;
  // Copied, as forget_session() needs the id after the record has been withdrawn.
  const LinkId session = record.session_id();
  if (state.is_held(session)) co_return false;
  // A session stopped after its launch does not end by this case; only the time limits below apply
  // to it.
  if (record.is_stopped() && !record.is_launched()) {
    co_await withdraw_session(state, record, record.is_host && record.consent == Consent::asking);
    co_await forget_session(state, session, "Invitation stopped locally; ready for a new connection");
  } else if (record.waits_too_long(now)) {
    // When this returns true only the renewal has been given up. The session itself goes on, so it
    // is not withdrawn.
    if (co_await give_up_renewal(state, session, "no answer of the connection service")) co_return false;
    co_await withdraw_session(state, record, false);
    co_await forget_session(state, session,
                            "The local invitation or acceptance deadline expired; request a fresh connection");
  } else if (now - record.started_at >= session::Session::longest_time) {
    // The age runs from started_at, whereas the log of a renewal counts from linked_at.
    co_await withdraw_session(state, record, false);
    co_await forget_session(state, session, "The accepted connection lifetime expired");
  } else {
    co_return false;
  }
  co_return true;
}

struct Condition {
  bool is_active = false;
  bool is_direct = false;
};

// Both values stay false when the record has no entry. Before the launch is_active is false too,
// whatever the entry says.
async::Awaitable<Condition> condition_of(const RegistrationState& state, const PeerSessionRecord& record) {
  Condition condition;
  co_await state.update([&](EngineSharedState& shared) {
    const SessionEntry* entry = find_session_entry(shared.sessions, record.peer_id);
    if (entry == nullptr) return;
    condition = {record.is_launched() && session_entry_is_active(*entry), entry->connection_path == "direct"};
  });
  co_return condition;
}

void log_renewal(const PeerSessionRecord& record, RenewalDecision decision, const session::Moment& now) {
  // An expiry of zero is written as None. The numbers are unsigned, so one that has passed gives 0
  // instead of wrapping round: an expiry of 1000 is Some(60) at 940 and Some(0) at 1010.
  const std::uint64_t expiry = record.link.lease_expires_at;
  const std::string left =
      expiry == 0 ? "None" : fmt::format("Some({})", expiry > now.unix_time ? expiry - now.unix_time : 0);
  platform::append_log_line(
      "session",
      fmt::format("session={} triggering technician transport renewal step={} relay_left={} since_rotation={}s",
                  record.session_id().text(), name_of(decision), left,
                  std::chrono::duration_cast<std::chrono::seconds>(now.instant - record.linked_at).count()));
}

/// Has the session's connection replaced in time.
async::Awaitable<> renew_when_due(RegistrationState& state, PeerSessionRecord& record) {
  const auto [is_active, is_direct] = co_await condition_of(state, record);
  const session::Moment now = state.now();
  const RenewalDecision decision = renewal_decision(record, now, is_active, is_direct);
  if (decision == RenewalDecision::Expired) {
    co_return co_await end_session(state, record.session_id(), "The accepted connection renewal deadline expired");
  }
  // On false nothing is logged or sent, and the message of the entry stays as it is.
  if (!record_renewal_step(record, decision, now.instant)) co_return;
  log_renewal(record, decision, now);
  co_await state.send(wire::client::Restart{record.session_id()});
  co_await state.update([&](EngineSharedState& shared) {
    SessionEntry* entry = find_session_entry(shared.sessions, record.peer_id);
    if (entry != nullptr) entry->message = "Renewing relay credentials and transport keys for the accepted peer";
  });
}

}  // namespace

async::Awaitable<> watch_main_session(RegistrationState& state) {
  // The main session is only checked for its end; renewal is left to the further ones.
  if (state.line.main_session) co_await end_when_due(state, *state.line.main_session);
}

async::Awaitable<> watch_further_sessions(RegistrationState& state) {
  // The ids are copied because ending a session can change further_sessions, which would upset a
  // loop over the records themselves. For the same reason each record is looked up afresh.
  std::vector<Uuid> sessions;
  for (const PeerSessionRecord& record : state.line.further_sessions) sessions.push_back(record.peer_id);
  for (const Uuid& session : sessions) {
    PeerSessionRecord* record = state.line.find_session_by_connection(session);
    // After true the record may be gone, so it is not touched again.
    if (record == nullptr || co_await end_when_due(state, *record)) continue;
    if (!state.is_held(record->session_id())) co_await renew_when_due(state, *record);
  }
}

async::Awaitable<> handle(RegistrationState& state, command::RenewConnection command) {
  const BootInstant now = state.now().instant;
  auto& sessions = state.line.further_sessions;
  // The record must bear the id of the command and be renewable at this moment. Without such a
  // record the command has no effect.
  const auto found = std::ranges::find_if(sessions, [&](const PeerSessionRecord& record) {
    return record.is_called(command.session) && is_renewable(record, now);
  });
  if (found == sessions.end()) co_return;
  co_await state.send(wire::client::Restart{found->session_id()});
  found->renewal_attempted_at = now;
}

}  // namespace zelto::registration
