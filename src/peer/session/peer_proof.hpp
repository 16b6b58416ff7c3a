#pragma once

#include <memory>
#include <optional>
#include <string_view>

#include "account/identity_cell.hpp"
#include "rtc/peer_connection.hpp"
#include "wire/record_keys.hpp"
#include "wire/session_consent.hpp"

namespace zelto::peer {

/// That the peer is the computer with which the session was agreed, and what follows from it.
struct ProvenPeer {
  std::shared_ptr<const wire::SessionConsent> consent;
  wire::SessionRecordKeys keys;
};

/// The mutual proof of two computers that they are the ones which the connection service brought together. It binds
/// both device keys to the certificates of the connection between them. Failures are thrown as `EngineError`.
class PeerProof {
public:
  /// Whom the session expects, and whether its viewer may use keyboard and mouse.
  PeerProof(std::shared_ptr<account::IdentityCell> identity, wire::Role own_role, const PublicKey& peer_key,
            const Digest& binding, bool input_permitted);

  /// The first words to the peer, which belong to this description of the connection.
  wire::Hello sign_hello(std::string_view own_description);

  /// Once the connection stands.
  ProvenPeer check(const wire::Hello& peer, const rtc::PeerConnection& connection);

private:
  const std::shared_ptr<account::IdentityCell> identity_;
  const wire::Role own_role_;
  wire::HelloContext context_;
  std::optional<wire::SessionConsent> consent_;
  std::optional<wire::LocalHello> own_hello_;
};

}  // namespace zelto::peer
