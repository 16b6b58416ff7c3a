#include "registration/computer/connection_failure.hpp"

#include "net/http_status.hpp"

namespace zelto::registration {
namespace {

constexpr std::uint16_t going_away = 1001;
constexpr std::uint16_t service_restart = 1012;
constexpr std::uint16_t try_again_later = 1013;

}  // namespace

SessionError connection_service_error_text(const net::WebsocketEnd& end) {
  using Cause = net::WebsocketEnd::Cause;
  switch (end.cause) {
    case Cause::proxy_unreachable:
      return session_error_from_message("HTTP proxy connection failed");
    case Cause::proxy_write_failed:
      return session_error_from_message("HTTP proxy CONNECT write failed");
    case Cause::proxy_read_failed:
      return session_error_from_message("HTTP proxy CONNECT read failed");
    case Cause::proxy_closed:
      return session_error_from_message("HTTP proxy closed during CONNECT");
    case Cause::proxy_refused:
      return session_error_from_message("HTTP proxy rejected CONNECT tunnel");
    case Cause::untrusted:
      return final_session_error("The connection service TLS certificate could not be verified");
    case Cause::refused:
      if (net::is_passing(end.code)) {
        return session_error_from_message("The connection service is temporarily unavailable");
      }
      break;
    case Cause::invalid:
      break;
    case Cause::disconnected:
    case Cause::stalled:
      return session_error_from_message("The connection service disconnected");
    case Cause::closed:
      return connection_service_close_text(end.code);
  }
  return final_session_error("The connection service rejected the secure transport or sent invalid data");
}

SessionError connection_service_close_text(std::uint16_t code) {
  if (code == 0 || code == going_away || code == service_restart || code == try_again_later) {
    return session_error_from_message("The connection service ended this transport");
  }
  return final_session_error("The connection service closed this registration; sign in and register again");
}

}  // namespace zelto::registration
