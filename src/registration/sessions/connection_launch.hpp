#pragma once

#include <string>

#include "registration/registration_state.hpp"

namespace zelto::registration {

/// Makes the session itself, which everything that is done for it holds on to.
void begin_session(const RegistrationState& state, PeerSessionRecord& record);

/// Whether the transport that was reserved when somebody asked for a session is meant for this connection.
inline bool takes_prepared_transport(const PeerSessionRecord& record) {
  return !record.is_host && !record.previous_link;
}

/// Everything that the next connection of an accepted session begins with. Whatever the peer has said before waits in
/// it. Fails with an `EngineError`.
session::PeerSessionStart prepare_connection(RegistrationState& state, PeerSessionRecord& record, wire::IceLease lease);

}  // namespace zelto::registration
