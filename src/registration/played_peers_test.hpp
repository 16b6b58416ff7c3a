#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "session/peer_launcher.hpp"
#include "session/view/running_session.hpp"
#include "wire/record_keys.hpp"

namespace zelto::registration {

/// Stands in for the connections of sessions in tests: the two sides prove to each other who they are by signed hellos
/// that go through the service, and show nothing.
class PlayedPeers : public session::PeerLauncher {
public:
  session::PreparedConnection launch_peer_connection(const session::EngineCore&, const session::SessionPermit&,
                                                     wire::IceLease lease, bool) override {
    auto [sender, receiver] = async::make_queue<session::PeerSessionStart>(1);
    prepared = std::move(receiver);
    return {.session = std::move(sender), .lease = std::move(lease), .stop = {}};
  }

  void launch_colleague_connection(session::PeerSessionStart start) override {
    const Count running = running_;
    ++*running;  // whoever sees that it was launched also sees that it runs
    const std::shared_ptr<void> runs(nullptr, [running](void*) { --*running; });
    ++launched;
    if (refuses) throw EngineError("Cannot start the remote media owner");
    {
      const std::lock_guard lock(mutex_);
      connections_.push_back(start.flags);
    }
    const auto kind =
        start.session->facts.is_colleague ? session::MediaOwnerKind::colleague : session::MediaOwnerKind::peer;
    const auto owned = std::make_shared<session::PeerSessionStart>(std::move(start));
    owned->core.media_owners->start(owned->session->permit().stop(), kind, owned->owner_id, owned->replaced ? 2 : 0,
                                    [owned, failures = failures(), runs] { return run(owned, failures, runs); });
  }

  std::atomic<int> launched = 0;
  int running() const { return *running_; }
  std::atomic<bool> refuses = false;  // to start a connection

  /// All connections fail, as if the network was gone for a moment.
  void break_connections() { take_failures().broken.raise(); }

  /// Nothing comes by any connection any more, which only this side has noticed yet. Nobody will hear its goodbye.
  void fall_silent() {
    const std::lock_guard lock(mutex_);
    for (session::ConnectionFlags& connection : connections_) connection.silent.set(true);
  }

  /// All connections end because something here wants them no longer.
  void give_up_connections() { take_failures().given_up.raise(); }

  async::QueueReceiver<session::PeerSessionStart> prepared;

private:
  using Start = std::shared_ptr<session::PeerSessionStart>;
  using Count = std::shared_ptr<std::atomic<int>>;
  using Cause = session::Ending::Cause;

  struct Failures {
    async::StopFlag broken, given_up;
  };

  Failures failures() {
    const std::lock_guard lock(mutex_);
    return failures_;
  }
  Failures take_failures() {
    const std::lock_guard lock(mutex_);
    return std::exchange(failures_, Failures());
  }

  const Count running_ = std::make_shared<std::atomic<int>>();
  std::mutex mutex_;
  Failures failures_;
  std::vector<session::ConnectionFlags> connections_;

  /// Throws when the peer is not the one that both sides were told of.
  static async::Awaitable<> meet(const Start& start) {
    const session::SessionFacts& facts = start->session->facts;
    const SigningKey key = account::current_device_identity(*start->identity);
    const wire::Role role = facts.is_host ? wire::Role::host : wire::Role::controller;
    const wire::HelloContext context{facts.is_host ? facts.peer_key : key.public_key(),
                                     facts.is_host ? key.public_key() : facts.peer_key, start->binding};
    const wire::Fingerprint fingerprint{7};
    auto own = create_local_hello(context, role, key, fingerprint);
    co_await start->registration.send(session::command::PeerSignal{start->session_id, own.hello});
    auto ready = co_await async::race(start->signals, start->flags.stop, start->session->ended(),
                                      async::after(std::chrono::seconds(1)));
    require(ready.index() != 3, "The remote transport negotiation expired");
    require(ready.index() == 0 && std::get<0>(ready), "Session stopped during negotiation");
    derive_record_channel_keys(std::move(own), std::get<wire::Hello>(*std::get<0>(ready)), fingerprint);
  }

  /// Raised when one side of the connection has left.
  static async::StopFlag goodbye_of(const Digest& connection) {
    static std::mutex mutex;
    static std::map<Digest, async::StopFlag> connections;
    const std::lock_guard lock(mutex);
    return connections[connection];
  }

  static async::Awaitable<session::Ending> carry(const Start& start, Failures failures) {
    co_await meet(start);
    if (start->replaced) start->replaced->stop.raise();
    start->flags.shown.raise();
    co_await update_running_session(start->core, start->generation, start->session->facts.peer_id,
                                    [](const session::SessionPlace& session) {
                                      session.view.phase = session::Phase::active;
                                      session.view.message = "Connected";
                                      session.view.received = 1;
                                      session.view.peer_features = {"join", "switch"};
                                    });
    auto ready = co_await async::race(start->flags.stop, start->session->ended(), start->session->permit().stop(),
                                      failures.broken, failures.given_up, goodbye_of(start->binding));
    if (ready.index() < 3) co_return session::Ending();
    constexpr const char* sentence = "The peer connection failed";
    if (ready.index() < 5) {
      start->flags.broken.raise();
      co_return session::Ending{ready.index() == 3 ? Cause::broken : Cause::given_up, sentence};
    }
    const auto told =
        co_await async::race(start->flags.stop, start->session->ended(), async::after(std::chrono::seconds(1)));
    co_return told.index() < 2 ? session::Ending() : session::Ending{Cause::peer_left, sentence};
  }

  static async::Awaitable<> run(Start start, Failures failures, std::shared_ptr<void> /*runs*/) {
    session::command::PeerEnded end{.session = start->session_id};
    try {
      end.ending = co_await carry(start, failures);
    } catch (const std::exception& error) {
      end.ending = {Cause::broken, error.what()};
    }
    if (!start->flags.silent.get()) goodbye_of(start->binding).raise();
    const auto other = session::other_connection(start->flags, start->replaced);
    if (session::ends_session(end.ending.cause, other)) start->session->end();
    start->flags.done.raise();
    co_await start->registration.send(std::move(end));
  }
};

}  // namespace zelto::registration
