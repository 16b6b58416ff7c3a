#pragma once

#include "base/session_error.hpp"
#include "net/websocket_end.hpp"

namespace zelto::registration {

/// What a person reads when the connection to the service did not open, or ended.
SessionError connection_service_error_text(const net::WebsocketEnd& end);

/// The same when the service itself closed it; 0 stands for a close without a code.
SessionError connection_service_close_text(std::uint16_t code);

}  // namespace zelto::registration
