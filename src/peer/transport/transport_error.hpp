#pragma once

#include <string_view>

#include "base/error.hpp"

namespace zelto::peer {

/// Why a transport cannot be made, used or closed.
class TransportError : public EngineError {
public:
  enum class Kind {
    web_rtc,
    gathering_ended,
    missing_dtls_fingerprint,
    invalid_relay_configuration,
    unsupported_relay_transport,
    stream_turn_failed,
    no_relay_candidate,
  };

  /// The first and the sixth kind repeat what was said below.
  explicit TransportError(Kind kind, std::string_view cause = {});
  Kind kind() const { return kind_; }

private:
  Kind kind_;
};

}  // namespace zelto::peer
