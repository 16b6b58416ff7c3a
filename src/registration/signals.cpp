/*
 * Passes signals between a session and the service in both directions, and takes in renewed
 * identities of a peer. Signals must name the present connection of a running session and are
 * otherwise dropped, while a renewal is found by either id of the record.
 */
#include "registration/handlers.hpp"
#include "registration/peer_identity.hpp"

namespace zelto::registration {

async::Awaitable<> handle(RegistrationState& state, command::PeerSignal command) {
  const PeerSessionRecord* record = state.find_connection(command.session);
  if (record == nullptr || record->is_stopped()) co_return;
  co_await state.send(wire::client::Signal{command.session, std::move(command.payload)});
}

async::Awaitable<> handle(RegistrationState& state, server::Signal message) {
  PeerSessionRecord* record = state.line.find_connection(message.session);
  if (record == nullptr || record->is_stopped()) co_return;
  if (record->is_launched()) {
    record->link.signals.try_send(std::move(message.payload));
  } else if (record->binding && record->pending_signals.size() < most_pending_signals) {
    // Held back until the session is launched. Without a binding, or once most_pending_signals are
    // waiting, further ones are dropped.
    record->pending_signals.push_back(std::move(message.payload));
  }
}

async::Awaitable<> handle(RegistrationState& state, server::PeerRenewed message) {
  PeerSessionRecord* record = state.line.find_session_by_connection(message.session);
  if (record == nullptr) {
    // A renewal may cross with the end of its session, so a recently known id is ignored quietly;
    // any other id is an error.
    require(state.recent_session_ids.contains(message.session, state.now().instant),
            "Unexpected peer authorization renewal");
    co_return;
  }
  require(record->peer_ticket.has_value(), "Peer identity has not been authenticated");
  // Refers into the record, so all comparisons must come before set_peer_ticket replaces it.
  const wire::DeviceTicket& known = *record->peer_ticket;
  require(verify_peer_identity(message.identity, *record, state.device) == record->verified_peer &&
              identity_matches_expected(message.identity, known),
          "Peer account, enrollment or authorization changed");
  // An older one may have been on its way.
  if (message.identity.issued_at < known.issued_at || message.identity.expires_at < known.expires_at) co_return;
  record->set_peer_ticket(std::move(message.identity));
}

}  // namespace zelto::registration
