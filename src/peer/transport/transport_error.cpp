/*
 * Builds the text of a transport failure from its kind, and keeps the kind beside that text so
 * callers can branch on it without parsing words.
 */
#include "peer/transport/transport_error.hpp"

#include <fmt/format.h>

namespace zelto::peer {
namespace {

std::string sentence(TransportError::Kind kind, std::string_view cause) {
  switch (kind) {
    // Only this kind and `stream_turn_failed` use `cause`; for the others a cause that was passed
    // is dropped.
    case TransportError::Kind::web_rtc:
      return fmt::format("WebRTC: {}", cause);
    case TransportError::Kind::gathering_ended:
      return "WebRTC gathering timed out or transport ended";
    case TransportError::Kind::missing_dtls_fingerprint:
      return "missing or invalid DTLS certificate fingerprint";
    case TransportError::Kind::invalid_relay_configuration:
      return "invalid or unavailable relay configuration";
    case TransportError::Kind::unsupported_relay_transport:
      return "configured relay transport is unsupported";
    case TransportError::Kind::stream_turn_failed:
      return fmt::format("TURN stream: {}", cause);
    case TransportError::Kind::no_relay_candidate:
      return "no usable relay candidate was gathered";
  }
  // Reached only by a value outside the enumerators, which gives an empty text.
  return {};
}

}  // namespace

TransportError::TransportError(Kind kind, std::string_view cause) : EngineError(sentence(kind, cause)), kind_(kind) {}

}  // namespace zelto::peer
