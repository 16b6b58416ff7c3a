/*
 * Passes signals between the service and the sessions, and checks the identity of the peer again
 * when its ticket is renewed. Signals for a launched session go straight to its link, earlier ones
 * wait in the record. Messages for unknown sessions are ignored.
 */
#include "registration/handlers.hpp"
#include "registration/sessions/peer_identity.hpp"
#include "registration/sessions/session_end.hpp"

namespace zelto::registration {
namespace {

/// Ends with a sentence when there is somebody else at the other side now.
void take_ticket(const RegistrationState& state, PeerSessionRecord& record, wire::DeviceTicket ticket) {
  require(record.peer_ticket.has_value(), "Peer identity has not been authenticated");
  const wire::DeviceTicket& known = *record.peer_ticket;
  // The new ticket has to yield the key verified before and agree with the ticket already known.
  require(verify_peer_identity(ticket, record, state.device) == record.verified_peer &&
              identity_matches_expected(ticket, known),
          "Peer account, enrollment or authorization changed");
  // An older one may have been on its way.
  if (ticket.issued_at < known.issued_at || ticket.expires_at < known.expires_at) return;
  // Reached only when neither time goes back. If the known ticket runs from 100 to 400, one from
  // 120 to 390 is dropped without an error.
  record.set_peer_ticket(std::move(ticket));
}

}  // namespace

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
    // Signals beyond most_pending_signals are dropped, as are those that come before there is a
    // binding.
    record->pending_signals.push_back(std::move(message.payload));
  }
}

async::Awaitable<> handle(RegistrationState& state, server::PeerRenewed message) {
  PeerSessionRecord* record = state.line.find_session_by_connection(message.session);
  if (record == nullptr) co_return;
  // Carries the text out of the catch block, where C++ allows no co_await.
  std::optional<std::string> failure;
  try {
    take_ticket(state, *record, std::move(message.identity));
  } catch (const EngineError& error) {
    failure = error.what();
  }
  if (failure) co_await end_session(state, message.session, std::move(*failure));
}

}  // namespace zelto::registration
