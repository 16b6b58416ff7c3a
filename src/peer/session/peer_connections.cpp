/*
 * Starts connections as tasks of the core's owner registry, with or without a transport built
 * ahead. A transport prepared before its session is known waits at a queue with one place, and the
 * session that arrives there is carried over it. launch_colleague_connection() offers a session to
 * that queue first, and starts a connection from scratch when there is no queue or it refuses.
 */
#include "peer/session/peer_connections.hpp"

#include <chrono>
#include <utility>

#include "account/connection_prefs.hpp"
#include "async/blocking.hpp"
#include "async/within.hpp"
#include "base/error.hpp"
#include "peer/session/peer_run.hpp"
#include "peer/transport/relay_servers.hpp"

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;
using session::MediaOwnerKind;
using session::MediaOwnerRegistry;
using session::PeerSessionStart;

/// A transport on its way to a session.
struct Preparation {
  async::QueueReceiver<PeerSessionStart> sessions;
  std::vector<wire::IceServer> servers;
  bool force_relay;
  async::StopFlag stop;    // nobody may send a session any more
  async::StopFlag permit;  // of the registration
  Uuid owner_id = Uuid::random();
  // Weak, because the registry runs the task that holds this, and the two would otherwise keep
  // each other alive.
  std::weak_ptr<MediaOwnerRegistry> owners;
};

// Gives nothing after 20 s or on an EngineError, and a session then gets its transport in
// run_connection(). The servers are moved out, so this can run only once per preparation.
async::Awaitable<std::optional<PreparedTransport>> build(Preparation& preparation) {
  const bool relay_only =
      relay_only_enabled(preparation.force_relay, co_await async::blocking(account::relay_only_pref));
  try {
    co_return co_await async::within(20s, build_ready_transport(std::move(preparation.servers), relay_only));
  } catch (const EngineError&) {
    co_return std::nullopt;
  }
}

async::Awaitable<> run_prepared(std::shared_ptr<Preparation> preparation) {
  auto& [sessions, servers, force_relay, stop, permit, owner_id, owners] = *preparation;
  std::optional<PreparedTransport> transport = co_await build(*preparation);
  std::optional<PeerSessionStart> session;
  if (transport) {
    auto ready = co_await async::race(sessions, stop, permit, async::after(119s));
    if (auto* const taken = std::get_if<0>(&ready)) session = std::move(*taken);
  }
  // Closes the way in before the last look at the queue, as a session sent between a look and the
  // closing would be lost. Without a transport the wait above is skipped, but a session already
  // queued is still carried.
  stop.raise();
  sessions.stop();
  // One may have come just before that.
  if (!session) session = sessions.try_take().value_or(std::nullopt);
  if (session) {
    // The task began under a random id, since no session was known yet.
    if (const auto registry = owners.lock()) registry->rename(owner_id, session->owner_id);
    co_await run_connection(std::move(*session), std::move(transport));
  } else if (transport) {
    co_await async::within(5s, close_peer_transport(transport->transport));
  }
}

}  // namespace

session::PreparedConnection PeerConnections::launch_peer_connection(const session::EngineCore& core,
                                                                    const session::SessionPermit& permit,
                                                                    wire::IceLease lease, bool force_relay) {
  auto [sender, receiver] = async::make_queue<PeerSessionStart>(1);
  session::PreparedConnection connection{.session = std::move(sender), .lease = std::move(lease), .stop = {}};
  const auto preparation = std::make_shared<Preparation>(Preparation{.sessions = std::move(receiver),
                                                                     .servers = connection.lease.servers,
                                                                     .force_relay = force_relay,
                                                                     .stop = connection.stop,
                                                                     .permit = permit.stop(),
                                                                     .owners = core.media_owners});
  core.media_owners->start(permit.stop(), MediaOwnerKind::peer, preparation->owner_id, 0,
                           [preparation] { return run_prepared(preparation); });
  return connection;
}

void PeerConnections::launch_colleague_connection(PeerSessionStart start) {
  // Taken out of start first, since start itself may move into the queue that it held.
  if (const auto prepared = std::exchange(start.prepared, std::nullopt)) {
    // The offer made along with a prepared transport is for the viewer's side, so a host gets a
    // new transport.
    const bool fits = prepared->is_usable() && !start.session->facts.is_host;
    // The lines below rely on start being untouched when the queue refuses it.
    if (fits && prepared->session.try_send(std::move(start)) == async::Sent::yes) return;
  }
  const auto owners = start.core.media_owners;
  const auto cancel = start.session->permit().stop();
  const auto kind = start.session->facts.is_colleague ? MediaOwnerKind::colleague : MediaOwnerKind::peer;
  const Uuid owner_id = start.owner_id;
  // The connection that this one replaces, and one before that may still be ending.
  const std::size_t allowance = start.replaced ? 2 : 0;
  const auto owned = std::make_shared<PeerSessionStart>(std::move(start));
  owners->start(cancel, kind, owner_id, allowance, [owned] { return run_connection(std::move(*owned)); });
}

}  // namespace zelto::peer
