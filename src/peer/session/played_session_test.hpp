#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <utility>

#include "async/runtime.hpp"
#include "peer/session/played_engine_test.hpp"
#include "platform/scripted/virtual_server.hpp"
#include "session/requests/next_video.hpp"
#include "support/own_home.hpp"

namespace zelto::peer {

/// One end of one connection.
struct PlayedConnection {
  session::ConnectionFlags flags;
  async::Answer<session::command::PeerEnded> end;
};

/// A session between two engines of this process, on a screen of its own.
class PlayedSession {
  const test::OwnHome home_;

public:
  const std::shared_ptr<platform::VirtualServer> screen;
  PlayedEngine host, viewer;

  explicit PlayedSession(const session::Decision& grants = {})
      : screen(std::make_shared<platform::VirtualServer>()), host(new_engine("host")), viewer(new_engine("viewer")) {
    agree(grants, false);
  }

  /// A colleague who watches the host of another session beside its viewer.
  explicit PlayedSession(const PlayedSession& watched, const session::Decision& grants = {})
      : screen(watched.screen), host(watched.host), viewer(new_engine("viewer")) {
    agree(grants, true);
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
    const wire::LinkId id(replaced != nullptr ? Uuid::random() : host.session->facts.peer_id);
    auto to_host = async::make_queue<wire::Signal>(32), to_viewer = async::make_queue<wire::Signal>(32);
    Ends ends;
    launch(host, ends.host, replaced ? &replaced->host : nullptr, id, std::move(to_host.receiver),
           std::move(to_viewer.sender));
    launch(viewer, ends.viewer, replaced ? &replaced->viewer : nullptr, id, std::move(to_viewer.receiver),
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
    launch(engine, alone, nullptr, wire::LinkId(engine.session->facts.peer_id), std::move(to_engine.receiver),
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
    return end ? end->ending.sentence : "nothing was said";
  }

private:
  PlayedEngine new_engine(const char* name) const { return PlayedEngine::at(home_.folder() / name, screen->display()); }

  void agree(const session::Decision& grants, bool is_colleague) {
    const Uuid id = Uuid::random();
    run(host.agree(
        {.peer_id = id, .peer_key = viewer.key(), .is_host = true, .is_colleague = is_colleague, .grants = grants}));
    run(viewer.agree({.peer_id = id, .peer_key = host.key()}));
  }

  void launch(PlayedEngine& engine, PlayedConnection& connection, PlayedConnection* replaced, const wire::LinkId& id,
              async::QueueReceiver<wire::Signal> from_peer, async::QueueSender<wire::Signal> to_peer) {
    auto [reply, answer] = async::make_one_shot<session::command::PeerEnded>();
    connection.end = std::move(answer);
    auto commands = async::make_queue<session::RegistrationCommand>(32);
    runtime_.spawn(serve(std::move(commands.receiver), std::move(to_peer), std::move(reply))).detach("service");
    auto start = engine.start(id, std::move(commands.sender), std::move(from_peer));
    start.flags = connection.flags;
    if (replaced != nullptr) {
      replaced->flags.hold_end.set(true);
      start.replaced = replaced->flags;
      if (&engine == &viewer) engine.video->attach_video_session_alias(engine.session->facts.peer_id, id);
    }
    if (&engine == &viewer) start.prepared = std::exchange(prepared_, std::nullopt);
    engine.core.peers->launch_colleague_connection(std::move(start));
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
