#pragma once

#include <chrono>
#include <filesystem>
#include <memory>
#include <string>
#include <utility>

#include "peer/session/peer_connections.hpp"
#include "platform/linux/x11_seat.hpp"
#include "session/view/status_update.hpp"

namespace zelto::peer {

/// An engine for tests and measurements, which play its registration: it has a session that both sides agreed to.
struct PlayedEngine {
  session::EngineCore core;
  std::shared_ptr<account::IdentityCell> identity = std::make_shared<account::IdentityCell>(SigningKey::generate());
  std::shared_ptr<session::VideoDeliveryState> video = std::make_shared<session::VideoDeliveryState>();
  std::shared_ptr<session::Session> session = {};

  /// `display` is the X server that it shares.
  static PlayedEngine at(const std::filesystem::path& folder, const std::string& display) {
    PlayedEngine engine{.core = session::new_engine_core(folder.string(), platform::x11_seat(display))};
    engine.core.peers = std::make_shared<PeerConnections>();
    return engine;
  }

  PublicKey key() const { return account::current_device_identity(*identity).public_key(); }

  async::Awaitable<> agree(session::SessionFacts facts) {
    const bool is_host = facts.is_host;
    const bool is_listed = !facts.is_colleague || !is_host;
    const Uuid id = facts.peer_id;
    session::SessionPermit permit;
    permit.set(unix_seconds() + 900, BootClock::now() + std::chrono::seconds(900));
    session = std::make_shared<session::Session>(std::move(facts), permit);
    session->set_peer_expiry(unix_seconds() + 900);
    if (!is_listed) co_return;
    co_await update_engine_status(core, 0, [&](session::EngineSharedState& shared) {
      if (is_host) {
        shared.status.session = id;
        shared.status.phase = session::Phase::negotiating;
      } else {
        session::open_outgoing_session(shared.sessions, 123'456'789);
        shared.sessions.back().session = id;
        shared.sessions.back().phase = session::Phase::negotiating;
        shared.sessions.back().link.session = session;
        video = shared.sessions.back().video;
        video->begin_video_delivery(id);
      }
    });
  }

  /// What the next connection of the session begins with.
  session::PeerSessionStart start(const wire::LinkId& connection, session::RegistrationQueue registration,
                                  async::QueueReceiver<wire::Signal> signals) const {
    return {.session = session,
            .core = core,
            .session_id = connection,
            .owner_id = session->facts.peer_id,
            .binding = Digest{7},
            .identity = identity,
            .video = video,
            .registration = std::move(registration),
            .signals = std::move(signals)};
  }
};

}  // namespace zelto::peer
