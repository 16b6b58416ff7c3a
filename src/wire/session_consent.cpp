/*
 * Guards a session with a state that moves from proposed through accepted to authenticated, or to
 * closed, which nothing leaves. One deadline serves each phase in turn: decide() replaces the time
 * to answer with the time to prove, and authenticate() replaces that with the session's lifetime.
 * Queries compare the caller's clock with it, so a session ends on time without close() being
 * called.
 */
#include "wire/session_consent.hpp"

#include <chrono>

namespace zelto::wire {
namespace {

constexpr std::chrono::seconds time_to_decide(90);
constexpr std::chrono::seconds time_to_authenticate(30);
constexpr std::chrono::seconds session_lifetime(900);

}  // namespace

SessionConsent::SessionConsent(BootInstant now, const HelloContext& expected, Role own_role, bool input_permitted)
    : deadline_(now + time_to_decide), expected_(expected), own_role_(own_role), input_permitted_(input_permitted) {}

bool SessionConsent::decide(bool accept, BootInstant now) {
  if (state_ != State::proposed) return false;
  // The deadline itself is already too late, and lateness is checked before the answer, so even a
  // late refusal returns false.
  if (now >= deadline_) {
    close();
    return false;
  }
  if (!accept) {
    close();
    return true;
  }
  state_ = State::accepted;
  deadline_ = now + time_to_authenticate;
  return true;
}

bool SessionConsent::authenticate(const AuthenticatedPeer& peer, BootInstant now) {
  if (state_ != State::accepted) return false;
  if (now >= deadline_ || peer.context != expected_ || peer.own_role != own_role_) {
    close();
    return false;
  }
  state_ = State::authenticated;
  deadline_ = now + session_lifetime;
  peer_ = peer;
  return true;
}

void SessionConsent::close() {
  state_ = State::closed;
  peer_.reset();
}

bool SessionConsent::is_active(BootInstant now) const {
  return state_ == State::authenticated && now < deadline_;
}

bool SessionConsent::host_active(BootInstant now) const {
  // is_active() must come first: peer_ is filled only in the authenticated state, and close()
  // empties it.
  return is_active(now) && peer_->own_role == Role::host;
}

bool SessionConsent::input_allowed(BootInstant now) const {
  return host_active(now) && input_permitted_;
}

std::optional<SessionConsent::Fingerprints> SessionConsent::peer_fingerprints(BootInstant now) const {
  if (!is_active(now)) return std::nullopt;
  return Fingerprints{peer_->own_fingerprint, peer_->peer_fingerprint};
}

bool SessionConsent::matches_peer(const AuthenticatedPeer& peer, BootInstant now) const {
  return is_active(now) && *peer_ == peer;
}

}  // namespace zelto::wire
