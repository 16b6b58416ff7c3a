#pragma once

#include "session/connection/live_connection.hpp"

namespace zelto::peer {

// The first control record of a session tells the viewer what the person at the host allows. Failures are thrown as
// `EngineError`.

wire::HostPermissionGrant permissions_of(const session::SessionFacts& facts);

async::Awaitable<> send_permissions(session::ControlLink& control, const wire::HostPermissionGrant& grant,
                                    bool viewer_knows_recording);
async::Awaitable<wire::HostPermissionGrant> receive_permissions(session::ControlLink& control);

/// Shows the application what is allowed. A session cannot be given other rights by another connection than those that
/// were accepted.
async::Awaitable<> apply_permissions(const session::LiveConnection& connection);

}  // namespace zelto::peer
