#pragma once

#include <stdexcept>

#include "wire/session_consent.hpp"

namespace zelto::host {

inline wire::AuthenticatedPeer some_peer() {
  return {.context = {.controller_key = {1}, .host_key = {2}, .session_binding = {3}},
          .own_fingerprint = {4},
          .peer_fingerprint = {5},
          .transcript_hash = {6},
          .own_role = wire::Role::host};
}

/// The consent of a host whose viewer proved to be `peer`.
inline wire::SessionConsent granted(const wire::AuthenticatedPeer& peer, BootInstant now, bool input = true) {
  wire::SessionConsent consent(now, peer.context, wire::Role::host, input);
  if (!consent.decide(true, now) || !consent.authenticate(peer, now)) throw std::logic_error("no consent");
  return consent;
}

}  // namespace zelto::host
