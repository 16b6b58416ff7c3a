#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "account/identity_cell.hpp"
#include "async/queue.hpp"
#include "async/stop_flag.hpp"
#include "session/ending.hpp"
#include "session/engine_core.hpp"
#include "session/registration_command.hpp"
#include "session/session.hpp"
#include "session/video/video_delivery.hpp"
#include "wire/service_records.hpp"
#include "wire/signal.hpp"

namespace zelto::session {

struct PeerSessionStart;

/// A transport that was prepared before its session. It gives up by itself when none takes it, or when this is dropped.
struct PreparedConnection {
  async::QueueSender<PeerSessionStart> session;
  wire::IceLease lease;
  Instant launched = SteadyClock::now();
  async::StopFlag stop;

  /// Only a fresh one can still carry a session.
  bool is_usable(Instant now = SteadyClock::now()) const {
    return session && !stop.is_raised() && now - launched < std::chrono::seconds(115);
  }
};

/// Everything that a new connection of an accepted session begins with.
struct PeerSessionStart {
  std::shared_ptr<Session> session;
  EngineCore core;
  std::uint64_t generation = 0;  // of the registration that started it

  wire::LinkId session_id;  // that of this connection at the service
  Uuid owner_id;            // what the application knows the session by
  ConnectionFlags flags;
  std::optional<ConnectionFlags> replaced;  // of the connection that this one takes over from

  Digest binding{};
  std::shared_ptr<account::IdentityCell> identity;  // what this computer signs with
  std::shared_ptr<VideoDeliveryState> video;        // where a viewer's pictures go

  RegistrationQueue registration;              // for signals to the peer, and the end
  async::QueueReceiver<wire::Signal> signals;  // from the peer
  std::vector<wire::IceServer> ice_servers;
  bool force_relay = false;
  std::optional<PreparedConnection> prepared;
};

/// Starts the connections of sessions, each on a thread of its own. Failures are thrown as `EngineError`.
class PeerLauncher {
public:
  virtual ~PeerLauncher() = default;

  /// Builds a transport for the next session of this computer.
  virtual PreparedConnection launch_peer_connection(const EngineCore& core, const SessionPermit& permit,
                                                    wire::IceLease lease, bool force_relay) = 0;

  /// Starts a connection of an accepted session, on the prepared transport when that is still good. It posts
  /// `PeerSignal`s and, as its last word, one `PeerEnded`.
  virtual void launch_colleague_connection(PeerSessionStart start) = 0;
};

}  // namespace zelto::session
