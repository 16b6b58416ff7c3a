#pragma once

#include <stdexcept>

#include "platform/scripted/scripted_seat.hpp"
#include "wire/session_consent.hpp"

namespace zelto::host {

inline std::shared_ptr<platform::ScriptedSeat> seat_with_one_display() {
  auto seat = std::make_shared<platform::ScriptedSeat>();
  seat->with_script([](platform::ScriptedSeat::Script& script) {
    script.outputs = std::vector<platform::DisplayOutput>{{.name = "one", .right = 1920, .bottom = 1080}};
    script.bounds = platform::Rectangle{0, 0, 1920, 1080};
  });
  return seat;
}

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
