/*
 * Takes the relay leases that the service grants and starts connections with them. A lease for no
 * session builds a transport in advance; one for a session is parked until the session is bound,
 * dropped if it is no longer needed, or used to connect. Connecting usually waits in an errand for
 * earlier connections to let go of their media, and the errand hands back a step that runs on the
 * registration state. As the session may end during that wait, the step looks it up again by its
 * id.
 */
#include <algorithm>
#include <cstdlib>

#include "registration/handlers.hpp"
#include "registration/questions/relay_lease.hpp"
#include "registration/sessions/connection_launch.hpp"
#include "registration/sessions/failed_renewal.hpp"
#include "registration/sessions/session_end.hpp"

namespace zelto::registration {
namespace {

using session::EngineSharedState;
using session::PeerSessionStart;
using session::SessionEntry;

constexpr const char* session_closed = "Session closed; ready for a new connection";

/// A connection that is about to begin. When that does not happen, nothing is left of it.
struct Launch {
  // The flags are copied from the member, not from the parameter, which has been moved from by
  // then; this relies on start being declared before flags. The copy is needed because start
  // itself is moved away at the launch.
  explicit Launch(PeerSessionStart begin) : start(std::move(begin)), flags(start.flags) {}
  // The destructor raises a flag, so a copy that goes out of scope would report the end of a
  // launch that is still going on. The coroutines share one object through a shared_ptr instead.
  Launch(const Launch&) = delete;
  Launch& operator=(const Launch&) = delete;
  ~Launch() {
    if (!has_begun) flags.done.raise();
  }

  PeerSessionStart start;
  const session::ConnectionFlags flags;
  bool has_begun = false;
};

async::Awaitable<> begin(RegistrationState& state, std::shared_ptr<Launch> launch) {
  const LinkId session = launch->start.session_id;
  // Looked up again because the record may have gone while the errand waited. Returning here lets
  // go of the launch, which then raises done.
  PeerSessionRecord* record = state.line.find_connection(session);
  if (record == nullptr) co_return;
  if (record->is_stopped() || state.line.permit.stop().is_raised()) {
    co_return co_await end_session(state, session, session_closed);
  }
  if (takes_prepared_transport(*record)) launch->start.prepared = state.transports.take_reserved();
  // The text is carried out of the handler because co_await is not allowed inside a catch block.
  std::optional<std::string> failure;
  try {
    state.registration.core.peers->launch_colleague_connection(std::move(launch->start));
    // Set only after the call has returned; if it throws, the destructor still raises done.
    launch->has_begun = true;
  } catch (const EngineError& error) {
    failure = error.what();
  }
  if (failure) co_await give_up_connection(state, session, std::move(*failure));
}

/// Waits until nothing is left of earlier connections, which hold the screen or the session's pictures.
async::Awaitable<Errands::Step> begin_after(std::vector<Uuid> owners, std::shared_ptr<Launch> launch) {
  std::optional<std::string> failure;
  // A failure does not cut the waiting short: the remaining owners are waited for as well, and the
  // last failure is the one reported.
  for (const Uuid& owner : owners) {
    try {
      co_await launch->start.core.media_owners->wait_for_prior(owner);
    } catch (const EngineError& error) {
      failure = error.what();
    }
  }
  if (!failure) {
    co_return [=](RegistrationState& state) {
      // Only the owners that were waited for are removed, so hosted sessions added meanwhile stay
      // listed. After a failure nothing is removed, and the next hosted connection waits for them
      // again.
      std::erase_if(state.line.hosted_sessions,
                    [&](const Uuid& id) { return std::ranges::find(owners, id) != owners.end(); });
      return begin(state, launch);
    };
  }
  // Takes only the id and the text, so this step does not keep the launch alive.
  co_return [session = launch->start.session_id, failure = *failure](RegistrationState& state) {
    return end_session(state, session, failure);
  };
}

/// Where the application finds the session that it asked for.
async::Awaitable<bool> find_place(const RegistrationState& state, PeerSessionStart& start) {
  bool is_open = false;
  co_await state.update([&](EngineSharedState& shared) {
    // The entry can be closed while the lease is on its way; then false comes back and the caller
    // ends the session.
    const SessionEntry* entry = find_session_entry(shared.sessions, start.owner_id);
    if (entry == nullptr) return;
    start.owner_id = entry->id;
    start.video = entry->video;
    is_open = true;
  });
  co_return is_open;
}

async::Awaitable<> connect(RegistrationState& state, PeerSessionRecord& record, wire::IceLease lease) {
  check_relay_lease(lease, state.now().unix_time, state.authorization_expires_at);
  const auto launch = std::make_shared<Launch>(prepare_connection(state, record, std::move(lease)));
  PeerSessionStart& start = launch->start;
  if (!record.is_host && !co_await find_place(state, start)) {
    co_return co_await end_session(state, start.session_id, session_closed);
  }
  // A connection that replaces another one starts at once, without waiting for earlier owners.
  if (start.replaced) co_return co_await begin(state, launch);
  // The list is passed before this session is added, so it does not wait for itself. With A listed
  // and B starting, B waits for A, the list becomes A and B, and after the wait only B is left.
  state.errands.send(begin_after(record.is_host ? state.line.hosted_sessions : std::vector{start.owner_id}, launch));
  if (record.is_host) state.line.hosted_sessions.push_back(record.peer_id);
}

void prepare_transport(RegistrationState& state, wire::IceLease lease) {
  // Taken before anything can return or fail, so the question counts as answered even if the lease
  // is not used.
  const bool was_asked_for = state.transports.take_answer();
  check_relay_lease(lease, state.now().unix_time, state.authorization_expires_at);
  // The variable only has to exist; its value is not looked at.
  const bool is_wanted = was_asked_for && state.service_prewarm && std::getenv("ZELTO_PREWARM") != nullptr;
  if (!is_wanted || state.line.main_session || state.line.permit.stop().is_raised()) return;
  const auto& core = state.registration.core;
  // The old transport is let go first, so none is left if the new one cannot be built.
  state.transports.set_prepared(std::nullopt);
  try {
    state.transports.set_prepared(
        core.peers->launch_peer_connection(core, state.line.permit, std::move(lease), state.registration.force_relay));
  } catch (const EngineError&) {
    // Then the next session builds its own.
  }
}

}  // namespace

async::Awaitable<> handle(RegistrationState& state, server::Ice message) {
  const LinkId& session = message.session;
  if (session.is_nil()) {
    prepare_transport(state, std::move(message.lease));
    co_return;
  }
  PeerSessionRecord* record = state.line.find_connection(session);
  // It may also come when a refusal of something else was taken for the answer.
  const bool waits =
      record != nullptr ? !record->binding && !record->is_launched() : state.relay_requests.is_early(session);
  if (waits) {
    state.relay_requests.park(session, std::move(message.lease));
    co_return;
  }
  state.relay_requests.forget(session);
  // It may be for a session that is over, or asked for twice after such a refusal.
  if (record == nullptr || record->is_launched()) co_return;
  co_await connect(state, *record, std::move(message.lease));
}

void forget_old_leases(RegistrationState& state) {
  state.relay_requests.forget_old(state.now().instant);
}

async::Awaitable<> request_queued_leases(RegistrationState& state) {
  // Each session leaves the queue before its request is sent, so sessions that are gone or stopped
  // simply drop out.
  while (const auto session = state.relay_requests.take_queued()) {
    const PeerSessionRecord* record = state.find_connection(*session);
    if (record != nullptr && !record->is_stopped()) co_await state.send(wire::client::Ice{*session});
  }
}

}  // namespace zelto::registration
