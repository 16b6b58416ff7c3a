#include "registration/handlers.hpp"
#include "registration/questions/relay_lease.hpp"
#include "registration/sessions/connection_launch.hpp"
#include "registration/sessions/failed_renewal.hpp"
#include "registration/sessions/link_handover.hpp"
#include "registration/sessions/peer_identity.hpp"
#include "registration/sessions/renewal_policy.hpp"
#include "registration/sessions/session_end.hpp"
#include "registration/sessions/session_entries.hpp"
#include "wire/device_proof.hpp"
#include "wire/signed_bytes.hpp"

namespace zelto::registration {
namespace {

using session::EngineSharedState;
using session::Phase;
using session::SessionEntry;

/// An accepted session or a new connection of a running one, as the service announces it.
struct Announcement {
  LinkId session;
  std::array<std::uint8_t, 32> nonce{};
  std::optional<wire::DeviceTicket> controller;
  std::optional<wire::DeviceTicket> host;
};

/// Neither the service nor a late message can grant what the person here did not, or not just now.
void check_consent(PeerSessionRecord& record, const Announcement& announcement, BootInstant now) {
  require(record.renewed_within_30s(now), "A broker response cannot grant or extend local sharing consent");
  if (!record.consent_at) record.consent_at = now;
  const bool shows_something = !record.is_host || !record.grants.source.empty();
  require(announcement.nonce != decltype(announcement.nonce){} && shows_something, "Missing local sharing consent");
}

void check_own_identity(const RegistrationState& state, const wire::DeviceTicket& ticket) {
  require(wire::verify_device_ticket(ticket, state.device.authority_keys, unix_time_now()),
          "The local session identity is invalid or expired");
  require(identity_matches_expected(ticket, state.device.ticket),
          "The accepted session does not belong to this account and device");
}

/// The computer may have been enrolled anew since it was looked up.
async::Awaitable<> look_up_new_key(RegistrationState& state, PeerSessionRecord& record, const PublicKey& key) {
  if (record.is_host || record.switched_sides || !state.authorization) co_return;
  const auto& [token, backend, identity] = *state.authorization;
  const auto enrolled =
      co_await backend::lookup_personal_devices(backend, token, record.peer_connection_id, identity.is_personal());
  if (!enrolled || *enrolled != key) co_return;
  state.known_devices.remember(record.peer_connection_id, key, state.now().instant);
  record.verified_peer = key;
}

async::Awaitable<> check_identities(RegistrationState& state, PeerSessionRecord& record,
                                    const Announcement& announcement) {
  require(announcement.controller.has_value(), "The accepted session has no signed controller identity");
  require(announcement.host.has_value(), "The accepted session has no signed host identity");
  check_own_identity(state, record.is_host ? *announcement.host : *announcement.controller);
  const wire::DeviceTicket& ticket = record.is_host ? *announcement.controller : *announcement.host;
  const PublicKey key = verify_peer_identity(ticket, record, state.device);
  if (key != record.verified_peer) co_await look_up_new_key(state, record, key);
  require(
      key == record.verified_peer && (!record.peer_ticket || identity_matches_expected(ticket, *record.peer_ticket)),
      "Peer identity changed; request a fresh connection");
  record.set_peer_ticket(ticket);
}

/// Ends with a sentence when the person has signed out. A later sign-out ends the session.
async::Awaitable<> check_account(const RegistrationState& state, const PeerSessionRecord& record) {
  if (!std::holds_alternative<mode::Attended>(state.registration.mode)) co_return;
  using Operation = account::ProtectedOperation;
  co_await account::current_account_authorization(state.registration.core.account,
                                                  Operation{record.stop.flag(), Operation::Kind::session});
}

async::Awaitable<> show_accepted(const RegistrationState& state, const PeerSessionRecord& record) {
  constexpr const char* message = "Connection accepted; setting up secure channel…";
  co_await state.update([&](EngineSharedState& shared) {
    const auto place = shared.find_session(record.peer_id);
    if (!place) return;
    place->view.phase = Phase::negotiating;
    place->view.message = message;
    place->condition.reconnect_failed = false;
    place->link.session = record.session;
  });
}

/// Asks for the relays of the session, unless they are there already or on their way.
void obtain_lease(RegistrationState& state, const PeerSessionRecord& record) {
  const LinkId& session = record.session_id();
  std::optional<wire::IceLease> lease = state.relay_requests.take_parked(session);
  if (!lease && state.relay_requests.is_early(session)) return;
  if (!lease && takes_prepared_transport(record)) {
    if (const session::PreparedConnection* reserved = state.transports.reserved()) lease = reserved->lease;
  }
  // The person may have thought for long.
  if (lease && is_sound_relay_lease(*lease, state.now().unix_time, state.authorization_expires_at)) {
    state.held_messages.emplace_back(server::Ice{session, std::move(*lease)});
  } else {
    state.relay_requests.enqueue(session);
  }
}

async::Awaitable<> accept(RegistrationState& state, PeerSessionRecord& record, Announcement announcement) {
  if (record.is_stopped()) co_return co_await stop_session(state, record);
  check_consent(record, announcement, state.now().instant);
  co_await check_identities(state, record, announcement);
  if (record.is_stopped() || state.line.permit.stop().is_raised()) co_return co_await stop_session(state, record);
  co_await check_account(state, record);
  record.binding = wire::attended_session_binding_digest(announcement.session, announcement.nonce,
                                                         *announcement.controller, *announcement.host);
  if (!record.session) begin_session(state, record);
  if (!record.previous_link) co_await show_accepted(state, record);
  obtain_lease(state, record);
  co_await request_queued_leases(state);
}

/// Whether the session may get a new connection. Its own side has to know it as running.
async::Awaitable<bool> can_restart(const RegistrationState& state, const PeerSessionRecord& record) {
  if (!record.is_launched() || record.is_stopped()) co_return false;
  if (state.now().instant - record.started_at >= session::Session::longest_time) co_return false;
  co_return co_await is_shown_as_active(state, record);
}

/// False when the person has closed the session.
async::Awaitable<bool> show_renewal(const RegistrationState& state, const PeerSessionRecord& record) {
  constexpr const char* message = "Renewing the connection keys; the session goes on";
  bool is_open = true;
  co_await state.update([&](EngineSharedState& shared) {
    if (record.is_host) {
      shared.status.message = message;
      return;
    }
    SessionEntry* entry = find_session_entry(shared.sessions, record.peer_id);
    try {
      require(entry != nullptr && !entry->ended, "This session has already closed");
      entry->video->attach_video_session_alias(record.peer_id, record.session_id());
      entry->message = message;
      entry->link.renewal_not_before = SteadyClock::now() + between_renewals;
    } catch (const EngineError&) {
      is_open = false;
    }
  });
  co_return is_open;
}

}  // namespace

async::Awaitable<> handle(RegistrationState& state, server::Accepted message) {
  PeerSessionRecord* record = state.line.find_connection(message.session);
  if (record == nullptr) {
    // The question for it may have gone with the line to the service.
    if (!state.knows_session(message.session)) co_await close_unwanted(state, message.session);
    co_return;
  }
  if (record->binding || record->is_launched()) co_return;  // said twice
  Announcement announcement{message.session, message.nonce, std::move(message.controller_identity),
                            std::move(message.host_identity)};
  co_await accept(state, *record, std::move(announcement));
}

async::Awaitable<> handle(RegistrationState& state, server::Restarted message) {
  if (state.knows_session(message.session)) co_return;  // said twice, or the name of another session
  PeerSessionRecord* record = state.line.find_session_by_connection(message.previous);
  if (record == nullptr || !co_await can_restart(state, *record)) {
    co_return co_await refuse_renewal(state, message.session);
  }
  const BootInstant now = state.now().instant;
  state.recent_session_ids.remember(record->session_id(), now);
  start_peer_link_handover(*record, message.session, now);
  if (!co_await show_renewal(state, *record)) {
    co_return co_await end_session(state, message.session, "This session has already closed");
  }
  Announcement announcement{message.session, message.nonce, std::move(message.controller_identity),
                            std::move(message.host_identity)};
  co_await accept(state, *record, std::move(announcement));
}

}  // namespace zelto::registration
