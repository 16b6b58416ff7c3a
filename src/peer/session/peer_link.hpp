#pragma once

#include <memory>
#include <string_view>

#include "async/task_group.hpp"
#include "peer/session/peer_proof.hpp"
#include "peer/session/peer_signals.hpp"
#include "peer/transport/peer_transport.hpp"
#include "session/peer_launcher.hpp"

namespace zelto::peer {

/// One connection of a session from its first signal to its end, as both sides have it. The tasks of the connection
/// share it; they run on its thread.
struct PeerLink {
  /// How far the two computers have come.
  enum class Stage {
    introduction,  // by way of the connection service
    opening,       // they look for a way to each other and prove who they are
    open,          // they talk over their control channel
  };

  PeerLink(session::PeerSessionStart begin, PeerTransport way, const async::Executor& executor);

  session::PeerSessionStart start;
  PeerTransport transport;
  const std::shared_ptr<PeerSignals> signals;
  PeerProof proof;
  async::TaskGroup tasks;
  Stage stage = Stage::introduction;
  std::shared_ptr<const wire::SessionConsent> consent;  // once the peer has proved who it is

  const session::SessionFacts& facts() const { return start.session->facts; }
  rtc::PeerConnection& connection() const { return *transport.peer_connection; }

  /// Introduces this side: the hello and the description with what it adds to it, and then all addresses that are
  /// found.
  async::Awaitable<> introduce(const std::string& own_description, wire::Signal description);

  /// Waits until the two computers have a way to each other, and checks who answered there.
  async::Awaitable<wire::SessionRecordKeys> prove(const wire::Hello& peer);
};

/// Whether this connection shows a picture before the two sides have settled everything. One that takes over from
/// another has no need to.
bool wants_early_picture(const PeerLink& link);

}  // namespace zelto::peer
