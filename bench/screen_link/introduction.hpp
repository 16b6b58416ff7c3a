#pragma once

#include <optional>

#include "async/awaitable.hpp"
#include "peer/session/peer_proof.hpp"
#include "peer/transport/peer_transport.hpp"
#include "wire/signal.hpp"

namespace zelto::screen_link {

/// A socket between two processes.
class ProcessSocket {
public:
  constexpr explicit ProcessSocket(int socket) : socket_(socket) {}

  void send(BytesView message) const;
  async::Awaitable<Bytes> receive() const;

private:
  int socket_;
};

/// A socket between two processes that carries what the connection service carries for two computers: who they are, and
/// how they can be reached.
class Introduction {
public:
  Introduction(int socket, wire::Role own_role) : socket_(socket), own_role_(own_role) {}

  /// Exchanges fresh device keys. To be called first.
  async::Awaitable<> introduce();

  /// Sends this side's hello and its description, which is an offer or an answer.
  void send(const std::string& description);
  /// The peer's description. Its hello comes first.
  async::Awaitable<std::string> receive();

  /// Waits until the connection stands and the peer has proved who it is.
  async::Awaitable<wire::SessionRecordKeys> authenticate(const peer::PeerTransport& transport);

  /// That both sides agreed to the session. After `authenticate`.
  const std::shared_ptr<const wire::SessionConsent>& consent() const { return consent_; }

private:
  const ProcessSocket socket_;
  const wire::Role own_role_;
  std::optional<peer::PeerProof> proof_;  // once the peer's key is known
  wire::Hello peer_hello_;
  std::shared_ptr<const wire::SessionConsent> consent_;
};

}  // namespace zelto::screen_link
