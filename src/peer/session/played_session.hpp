#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "async/runtime.hpp"
#include "peer/session/peer_connections.hpp"
#include "platform/linux/x11_seat.hpp"
#include "platform/scripted/virtual_server.hpp"
#include "session/next_video.hpp"
#include "session/status_update.hpp"
#include "support/own_home.hpp"

namespace zelto::peer {

/// One of the two engines of a session in a test, which plays the registration of both.
struct PlayedEngine {
  session::EngineCore core;
  std::shared_ptr<account::IdentityCell> identity = std::make_shared<account::IdentityCell>(SigningKey::generate());
  std::shared_ptr<session::VideoDeliveryState> video;
  std::shared_ptr<session::Session> session;

  PublicKey key() const { return account::current_device_identity(*identity).public_key(); }
};

/// One end of one connection.
struct PlayedConnection {
  session::ConnectionFlags flags;
  async::Answer<session::command::PeerEnded> end;
};

/// A session between two engines of this process, on a screen of its own.
class PlayedSession {
public:
  explicit PlayedSession(const session::Decision& grants = {}) : screen(std::make_shared<platform::VirtualServer>()) {
    host.core = new_core("host");
    begin(grants, false);
  }

  /// A colleague who watches the host of another session beside its viewer.
  explicit PlayedSession(const PlayedSession& watched) : screen(watched.screen) {
    host.core = watched.host.core;
    host.identity = watched.host.identity;
    begin({}, true);
  }

  PlayedSession& operator=(const PlayedSession&) = delete;
  ~PlayedSession() {
    for (PlayedEngine* engine : {&host, &viewer}) {
      engine->session->end();
      run(engine->core.media_owners->wait_for_prior(engine->session->facts.peer_id));
    }
  }

  /// Makes a transport for the viewer's next connection.
  void prepare() {
    prepared_ = viewer.core.peers->launch_peer_connection(viewer.core, viewer.session->permit(), {}, false);
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
  }

  struct Ends {
    PlayedConnection host;
    PlayedConnection viewer;
  };

  /// Connects the two once more, in place of an earlier connection if there is one.
  Ends connect(Ends* replaced = nullptr) {
    const Uuid id = replaced != nullptr ? Uuid::random() : host.session->facts.peer_id;
    auto to_host = async::make_queue<wire::Signal>(32), to_viewer = async::make_queue<wire::Signal>(32);
    Ends ends;
    launch(host, ends.host, replaced ? &replaced->host : nullptr, id, binding, std::move(to_host.receiver),
           std::move(to_viewer.sender));
    launch(viewer, ends.viewer, replaced ? &replaced->viewer : nullptr, id, binding, std::move(to_viewer.receiver),
           std::move(to_host.sender));
    return ends;
  }

  /// One side alone, for a test that plays its peer.
  struct Alone : PlayedConnection {
    async::QueueSender<wire::Signal> to_engine;
    async::QueueReceiver<wire::Signal> from_engine;
  };
  Alone connect_alone(PlayedEngine& engine) {
    auto to_engine = async::make_queue<wire::Signal>(32), from_engine = async::make_queue<wire::Signal>(32);
    Alone alone;
    launch(engine, alone, nullptr, engine.session->facts.peer_id, binding, std::move(to_engine.receiver),
           std::move(from_engine.sender));
    alone.to_engine = std::move(to_engine.sender);
    alone.from_engine = std::move(from_engine.receiver);
    return alone;
  }

  /// Waits for a test's own step.
  template <class T>
  T run(async::Awaitable<T> body) const {
    return runtime_.spawn(std::move(body)).wait().value();
  }

  /// The next picture that the viewer's application gets.
  std::optional<ByteBlock> next_picture(Duration patience = std::chrono::seconds(10), bool compressed = false) {
    const Instant end = SteadyClock::now() + patience;
    while (SteadyClock::now() < end) {
      ByteBlock picture = run(session::take_next_video(viewer.core, viewer.session->facts.peer_id, compressed));
      if (!picture.empty()) return picture;
    }
    return std::nullopt;
  }

  /// Why a connection ended; empty when it was told to.
  std::string reason_of_end(PlayedConnection& connection) const {
    auto end = run(connection.end.receive());
    return end ? end->reason.value_or("") : "nothing was said";
  }

private:
  const test::OwnHome home_;

public:
  static constexpr Digest binding{7};

  const std::shared_ptr<platform::VirtualServer> screen;
  PlayedEngine host, viewer;

private:
  session::EngineCore new_core(const char* name) const {
    session::EngineCore core = session::new_engine_core((home_.folder() / name).string());
    core.peers = std::make_shared<PeerConnections>([screen = screen] { return platform::x11_seat(screen->display()); });
    return core;
  }

  void begin(const session::Decision& grants, bool is_colleague) {
    viewer.core = new_core("viewer");
    const Uuid id = Uuid::random();
    session::SessionPermit permit;
    permit.set(unix_seconds() + 900, BootClock::now() + std::chrono::seconds(900));
    for (PlayedEngine* engine : {&host, &viewer}) {
      const bool is_host = engine == &host;
      engine->session =
          std::make_shared<session::Session>(session::SessionFacts{.peer_id = id,
                                                                   .peer_key = (is_host ? viewer : host).key(),
                                                                   .is_host = is_host,
                                                                   .is_colleague = is_colleague && is_host,
                                                                   .grants = is_host ? grants : session::Decision()},
                                             permit);
      engine->session->set_peer_expiry(unix_seconds() + 900);
    }
    prepare_status(id, is_colleague);
  }

  void prepare_status(const Uuid& id, bool is_colleague) {
    host.video = std::make_shared<session::VideoDeliveryState>();
    if (!is_colleague)
      run(session::update_engine_status(host.core, 0, [&](session::EngineSharedState& shared) {
        shared.status.session = id;
        shared.status.sharing = true;
        shared.status.phase = session::Phase::negotiating;
      }));
    run(session::update_engine_status(viewer.core, 0, [&](session::EngineSharedState& shared) {
      session::open_outgoing_session(shared.sessions, 123'456'789);
      shared.sessions.front().session = id;
      shared.sessions.front().phase = session::Phase::negotiating;
      viewer.video = shared.sessions.front().video;
    }));
    viewer.video->begin_video_delivery(id);
  }

  void launch(PlayedEngine& engine, PlayedConnection& connection, PlayedConnection* replaced, const Uuid& id,
              const Digest& binding, async::QueueReceiver<wire::Signal> from_peer,
              async::QueueSender<wire::Signal> to_peer) {
    auto [reply, answer] = async::make_one_shot<session::command::PeerEnded>();
    connection.end = std::move(answer);
    auto commands = async::make_queue<session::RegistrationCommand>(32);
    runtime_.spawn(serve(std::move(commands.receiver), std::move(to_peer), std::move(reply))).detach("service");
    if (replaced != nullptr) {
      replaced->flags.hold_end.set(true);
      if (&engine == &viewer) engine.video->attach_video_session_alias(engine.session->facts.peer_id, id);
    }
    engine.core.peers->launch_colleague_connection(
        {.session = engine.session,
         .core = engine.core,
         .session_id = id,
         .owner_id = engine.session->facts.peer_id,
         .flags = connection.flags,
         .replaced = replaced != nullptr ? std::optional(replaced->flags) : std::nullopt,
         .binding = binding,
         .identity = engine.identity,
         .video = engine.video,
         .registration = std::move(commands.sender),
         .signals = std::move(from_peer),
         .prepared = &engine == &viewer ? std::exchange(prepared_, std::nullopt) : std::nullopt});
  }

  /// Brings signals to the other side, and keeps the end.
  static async::Awaitable<> serve(async::QueueReceiver<session::RegistrationCommand> commands,
                                  async::QueueSender<wire::Signal> to_peer,
                                  async::Reply<session::command::PeerEnded> end) {
    while (auto command = co_await commands.receive()) {
      if (auto* const signal = std::get_if<session::command::PeerSignal>(&*command)) {
        to_peer.try_send(std::move(signal->payload));
      } else if (auto* const ended = std::get_if<session::command::PeerEnded>(&*command)) {
        end.send(std::move(*ended));
      }
    }
  }

  std::optional<session::PreparedConnection> prepared_;
  const async::Runtime runtime_{{.name = "played"}};
};

}  // namespace zelto::peer
