/*
 * Sets up a viewer and a host transport in one process and joins them by handing session
 * descriptions across directly. A test calls `make`, then `connect` with an offer, and at last
 * `close`, all inside `run`, which drives the coroutine on its own runtime.
 */
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "async/runtime.hpp"
#include "async/within.hpp"
#include "peer/transport/ready_transport.hpp"

namespace zelto::peer {

/// Both ends of a session's transport, for tests.
struct TransportPair {
  PreparedTransport viewer;
  PeerTransport host;

  static async::Awaitable<TransportPair> make(std::vector<wire::IceServer> servers = {}, bool relay_only = false) {
    PreparedTransport viewer = co_await build_ready_transport(servers, relay_only);
    co_return TransportPair{std::move(viewer), co_await create_session_transport(servers, relay_only)};
  }

  /// `offer` is the viewer's, or what a test made of it.
  async::Awaitable<> connect(std::string offer) {
    EXPECT_TRUE(host.peer_connection->set_remote_description(rtc::read_description(offer).value()));
    const auto answer = host.peer_connection->create_answer().value();
    // The viewer gets this text and nothing after it, so the host's candidates have to be in it.
    const std::string text = co_await wait_for_local_candidates(host, answer);
    // The viewer has not seen the answer yet, so the host cannot be connected.
    EXPECT_FALSE(transport_is_connected(host));
    EXPECT_TRUE(viewer.transport.peer_connection->set_remote_description(rtc::read_description(text).value()));
    for (const PeerTransport* side : {&viewer.transport, &host}) {
      // States before `connected` are skipped; if it never comes, the limit in `run` ends the
      // wait.
      auto states = side->peer_connection->state().values();
      while (co_await async::take(states) != rtc::PeerConnectionState::connected) continue;
      EXPECT_TRUE(transport_is_connected(*side));
    }
  }

  async::Awaitable<> close() {
    for (PeerTransport* side : {&viewer.transport, &host}) {
      EXPECT_TRUE(co_await async::within(std::chrono::seconds(5), close_peer_transport(*side)));
    }
  }
};

/// Runs a test that waits.
inline void run(async::Awaitable<> test) {
  const async::Runtime runtime({.name = "test"});
  EXPECT_TRUE(runtime.spawn(async::within(std::chrono::seconds(30), std::move(test))).wait().value());
}

}  // namespace zelto::peer
