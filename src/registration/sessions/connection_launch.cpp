#include "registration/sessions/connection_launch.hpp"

namespace zelto::registration {
void begin_session(const RegistrationState& state, PeerSessionRecord& record) {
  record.session = std::make_shared<session::Session>(session::SessionFacts{.peer_id = record.peer_id,
                                                                            .connection = record.peer_connection_id,
                                                                            .peer_key = record.verified_peer,
                                                                            .is_host = record.is_host,
                                                                            .is_colleague = record.is_colleague,
                                                                            .grants = record.grants,
                                                                            .started = record.started_at},
                                                      state.line.permit, record.stop.flag());
  record.session->set_peer_expiry(record.peer_ticket->expires_at);
  state.line.sent_away.note_return(record.peer_connection_id);
}

session::PeerSessionStart prepare_connection(RegistrationState& state, PeerSessionRecord& record,
                                             wire::IceLease lease) {
  auto signals = async::make_queue<wire::Signal>(most_pending_signals);
  for (wire::Signal& signal : std::exchange(record.pending_signals, {})) signals.sender.try_send(std::move(signal));
  record.link.signals = std::move(signals.sender);
  record.link.lease_expires_at = lease.expires_at;

  const Registration& registration = state.registration;
  return {.session = record.session,
          .core = registration.core,
          .generation = registration.generation,
          .session_id = record.session_id(),
          .owner_id = record.peer_id,
          .flags = record.link.flags,
          .replaced = record.previous_link ? std::optional(record.previous_link->flags) : std::nullopt,
          .binding = *std::exchange(record.binding, std::nullopt),
          .identity = registration.identity,
          .registration = registration.commands,
          .signals = std::move(signals.receiver),
          .ice_servers = std::move(lease.servers),
          .force_relay = registration.force_relay};
}

}  // namespace zelto::registration
