/*
 * Takes a connection from its first signals to proven record keys. The peer's signals are listened
 * for from construction on. introduce() signs and sends the hello, and prove() later uses that
 * signed hello up, so the two go in this order.
 */
#include "peer/session/peer_link.hpp"

#include "base/error.hpp"
#include "peer/transport/switches.hpp"

namespace zelto::peer {
namespace {

wire::Role role_of(const session::SessionFacts& facts) {
  return facts.is_host ? wire::Role::host : wire::Role::controller;
}

}  // namespace

// signals and proof are built from start, so start has to stay ahead of them in the struct.
PeerLink::PeerLink(session::PeerSessionStart begin, PeerTransport way, const async::Executor& executor)
    : start(std::move(begin)),
      transport(std::move(way)),
      signals(std::make_shared<PeerSignals>(start.session_id, role_of(facts()), start.registration,
                                            std::move(start.signals))),
      proof(start.identity, role_of(facts()), facts().peer_key, start.binding,
            facts().is_host && facts().grants.control),
      tasks(executor) {
  tasks.start(signals, &PeerSignals::listen, transport.peer_connection);
}

async::Awaitable<> PeerLink::introduce(const std::string& own_description, wire::Signal description) {
  co_await signals->send(proof.sign_hello(own_description));
  co_await signals->send(std::move(description));
  // Runs on as a task of its own after the description has gone out, since addresses turn up over
  // time.
  tasks.start(signals, &PeerSignals::tell_addresses, std::move(transport.local_candidates));
}

// Sets no time limit itself: Limits::check() in peer_run.cpp ends a connection that isn't open
// within 30 s.
async::Awaitable<wire::SessionRecordKeys> PeerLink::prove(const wire::Hello& peer) {
  auto states = connection().state().values();
  while (true) {
    const auto state = co_await async::take(states);
    if (state == rtc::PeerConnectionState::connected) break;
    require(state != rtc::PeerConnectionState::failed && state != rtc::PeerConnectionState::closed,
            "Control transport failed before authentication");
  }
  require(start.session->may_continue(), "Session stopped before authentication");
  ProvenPeer proven = proof.check(peer, connection());
  // Kept before the keys go out, because supervision reads the consent as soon as the stage is
  // open.
  consent = std::move(proven.consent);
  co_return std::move(proven.keys);
}

bool wants_early_picture(const PeerLink& link) {
  return !is_switched_on("ZELTO_NO_FASTPIC") && !link.start.replaced && !link.facts().is_colleague;
}

}  // namespace zelto::peer
