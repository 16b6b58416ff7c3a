#pragma once

#include <optional>
#include <string_view>
#include <utility>

#include "base/clock.hpp"
#include "wire/hello.hpp"
#include "wire/record_channel.hpp"

namespace zelto::wire {

inline constexpr std::string_view session_consent_error_text =
    "session expired, peer mismatched or transition forbidden";

/// The gate before picture and input: a session passes it when it was accepted here and the peer then proved, soon
/// after, to be the expected one. It closes again for good.
class SessionConsent {
public:
  SessionConsent(BootInstant now, const HelloContext& expected, Role own_role, bool input_permitted);

  /// Both answer false when the step is refused. Lateness and a foreign peer also close the gate.
  [[nodiscard]] bool decide(bool accept, BootInstant now);
  [[nodiscard]] bool authenticate(const AuthenticatedPeer& peer, BootInstant now);

  bool is_active(BootInstant now) const;
  bool host_active(BootInstant now) const;
  bool input_allowed(BootInstant now) const;

  struct Fingerprints {
    Fingerprint own;
    Fingerprint peer;
  };
  std::optional<Fingerprints> peer_fingerprints(BootInstant now) const;
  bool matches_peer(const AuthenticatedPeer& peer, BootInstant now) const;

  void close();

private:
  enum class State { proposed, accepted, authenticated, closed };

  State state_ = State::proposed;
  BootInstant deadline_;
  HelloContext expected_;
  Role own_role_;
  bool input_permitted_;
  std::optional<AuthenticatedPeer> peer_;
};

}  // namespace zelto::wire
