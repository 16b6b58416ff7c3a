/*
 * Proves two computers to each other by deriving the record keys from both hellos and the
 * certificate that the connection really uses. The constructor fixes the context and this side's
 * consent, sign_hello() ties the own key to the own description, and check() ends with the keys
 * and an authenticated consent. Each check() needs a sign_hello() before it.
 */
#include "peer/session/peer_proof.hpp"

#include "base/error.hpp"
#include "peer/transport/description_text.hpp"
#include "peer/transport/peer_transport.hpp"
#include "peer/transport/transport_error.hpp"

namespace zelto::peer {
namespace {

// Asks the connection and not the description, since the proof is about the certificate in actual
// use.
Digest actual_certificate(const rtc::PeerConnection& connection) {
  try {
    return remote_certificate_sha256(connection);
  } catch (const TransportError&) {
    throw EngineError("The actual remote DTLS certificate is unavailable");
  }
}

wire::SessionRecordKeys derive_keys(wire::LocalHello own, const wire::Hello& peer, const Digest& certificate) {
  try {
    return wire::derive_record_channel_keys(std::move(own), peer, certificate);
  } catch (const wire::RecordChannelError&) {
    throw EngineError("Remote identity or certificate verification failed");
  }
}

}  // namespace

PeerProof::PeerProof(std::shared_ptr<account::IdentityCell> identity, wire::Role own_role, const PublicKey& peer_key,
                     const Digest& binding, bool input_permitted)
    : identity_(std::move(identity)), own_role_(own_role) {
  const PublicKey own_key = account::current_device_identity(*identity_).public_key();
  const bool is_host = own_role == wire::Role::host;
  // The viewer's key comes first on both sides: with keys V and H, viewer and host both get {V, H,
  // binding}.
  context_ = {is_host ? peer_key : own_key, is_host ? own_key : peer_key, binding};
  const BootInstant now = BootClock::now();
  consent_.emplace(now, context_, own_role, input_permitted);
  require(consent_->decide(true, now), wire::session_consent_error_text);
}

wire::Hello PeerProof::sign_hello(std::string_view own_description) {
  own_hello_ = account::sign_peer_hello(*identity_, context_, own_role_, sdp_dtls_fingerprint_sha256(own_description));
  return own_hello_->hello;
}

ProvenPeer PeerProof::check(const wire::Hello& peer, const rtc::PeerConnection& connection) {
  const Digest certificate = actual_certificate(connection);
  // Empties own_hello_, so each signed hello serves for one derivation.
  wire::SessionRecordKeys keys = derive_keys(
      require(std::exchange(own_hello_, std::nullopt), "Local identity proof is unavailable"), peer, certificate);
  require(consent_->authenticate(keys.control.peer(), BootClock::now()), wire::session_consent_error_text);
  // Hands out a copy, so later changes to consent_ don't reach those who share it.
  return {std::make_shared<const wire::SessionConsent>(*consent_), std::move(keys)};
}

}  // namespace zelto::peer
