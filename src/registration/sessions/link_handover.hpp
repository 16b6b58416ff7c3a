#pragma once

#include "registration/sessions/session_line.hpp"

/// A session gets a new connection now and then. Until that has taken over, the one before goes on beside it.
namespace zelto::registration {

/// Prepares the record for a new connection with this id.
void start_peer_link_handover(PeerSessionRecord& record, const LinkId& session_id, BootInstant now);

/// Goes back to the connection before, since the new one with this id came to nothing. Gives that id again, or nothing
/// when there is no way back. Without `renew_again` the session stays on its connection to the end.
std::optional<Uuid> adopt_renewed_peer_transport(SessionLine& line, const LinkId& session_id, bool renew_again,
                                                 BootInstant now);

/// Whether the session can go on while this computer reconnects to the service. One that is just getting a new
/// connection goes back to the one before.
bool keep_peer_session_if_usable(PeerSessionRecord& record);

/// The connection before has ended, because the new one took over.
void drop_previous_peer_link(PeerSessionRecord& record, const LinkId& session_id);

}  // namespace zelto::registration
