#include "peer/session/peer_run.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <exception>

#include "account/connection_prefs.hpp"
#include "async/blocking.hpp"
#include "async/within.hpp"
#include "base/error.hpp"
#include "peer/session/background_log.hpp"
#include "peer/session/host_side.hpp"
#include "peer/session/mirror_turns.hpp"
#include "peer/session/peer_link.hpp"
#include "peer/session/viewer_side.hpp"
#include "peer/transport/relay_servers.hpp"
#include "platform/memory.hpp"

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;
using session::Ending;
using session::PeerSessionStart;
using Cause = Ending::Cause;
using Stage = PeerLink::Stage;

constexpr Duration time_to_open = 30s;
constexpr Duration between_looks = 1s;
constexpr Duration longest_silence = 6s;  // after the transport has noticed it

/// Ends what must not go on.
class Limits {
public:
  void check(const PeerLink& link) {
    const Instant now = SteadyClock::now();
    if (link.connection().state().get() != rtc::PeerConnectionState::disconnected) last_heard_ = now;
    if (link.stage != Stage::open) {
      require(now - start_ < time_to_open, link.stage == Stage::introduction
                                               ? "The remote transport negotiation expired"
                                               : "Control transport opening timed out");
      return;
    }
    // In time, since a picture or a record that comes too late ends the connection with less to say.
    require(link.consent->is_active(BootClock::now() + between_looks),
            link.facts().is_host ? "Screen-sharing authorization expired" : "Remote-viewing authorization expired");
    // A host should be free again when its viewer has given up.
    require(now - last_heard_ < longest_silence, "Remote control transport closed");
  }

  /// Whether the peer still waits for the line, and hears by the service that there will be none.
  bool is_awaited(const PeerLink& link) const {
    return link.connection().state().get() < rtc::PeerConnectionState::connected &&
           SteadyClock::now() - start_ < time_to_open;
  }

private:
  const Instant start_ = SteadyClock::now();
  Instant last_heard_ = start_;
};

/// Until the connection is told to end, or something fails.
async::Awaitable<> supervise(PeerLink& link, Limits& limits) {
  const session::Session& session = *link.start.session;
  while (session.may_continue() && !link.start.flags.stop.is_raised()) {
    limits.check(link);
    auto ready = co_await async::race(link.start.flags.stop, session.ended(), session.permit().stop(), link.tasks,
                                      async::after(between_looks));
    if (const auto* const failure = std::get_if<3>(&ready)) std::rethrow_exception(*failure);
  }
  require(link.stage != Stage::introduction, "Session stopped during negotiation");
  require(link.stage == Stage::open, "Session stopped during transport opening");
}

/// Finds the transport, and lets the side of this computer begin on it.
async::Awaitable<std::shared_ptr<PeerLink>> begin(PeerSessionStart start, std::optional<PreparedTransport> prepared) {
  const async::Executor executor = co_await boost::asio::this_coro::executor;
  const bool relay_only = relay_only_enabled(start.force_relay, co_await async::blocking(account::relay_only_pref));
  // Made before the person hid the addresses of this computer, it would tell them.
  if (prepared && relay_only && !prepared->transport.relay_only) {
    co_await async::within(5s, close_peer_transport(prepared->transport));
    prepared.reset();
  }
  std::optional<ViewerOffer> offer;
  if (prepared) offer.emplace(std::move(prepared->control_channel), std::move(prepared->local_offer));
  PeerTransport transport = prepared ? std::move(prepared->transport)
                                     : co_await create_session_transport(std::move(start.ice_servers), relay_only);
  const bool is_host = start.session->facts.is_host;
  log_beside("peer", fmt::format("session={} role={} transport={} protocol={}", start.session_id.text(),
                                 is_host ? "host" : "viewer", relay_only ? "relay" : "direct",
                                 transport_name_for_log(transport)));

  const auto link = std::make_shared<PeerLink>(std::move(start), std::move(transport), executor);
  link->tasks.start(is_host ? run_host_side(link) : run_viewer_side(link, std::move(offer)));
  co_return link;
}

async::Awaitable<> close(PeerTransport& transport) {
  bool is_closed = false;
  try {
    is_closed = (co_await async::within(5s, close_peer_transport(transport))).has_value();
  } catch (const EngineError&) {
    throw EngineError("WebRTC cleanup failed");
  }
  require(is_closed, "WebRTC cleanup timed out");
}

/// Whether the peer said goodbye. Its last word may be some moments behind the end of a channel.
async::Awaitable<bool> peer_has_left(const PeerLink& link) {
  auto states = link.connection().state().values();
  auto patience = async::after(100ms);
  while (true) {
    const auto ready = co_await async::race(states, patience);
    const auto* const state = std::get_if<0>(&ready);
    if (state == nullptr || *state == rtc::PeerConnectionState::failed) co_return false;
    if (*state == rtc::PeerConnectionState::closed) co_return true;
  }
}

/// When the person at the other side ends the session, the connection is gone before the service says so.
async::Awaitable<bool> is_told_to_end(const PeerLink& link) {
  const auto& session = *link.start.session;
  co_return (co_await async::race(link.start.flags.stop, session.ended(), async::after(2s))).index() != 2;
}

/// This program itself is at fault, but the session still has to end in order.
std::string tell_fault(const Uuid& session, std::string_view fault) {
  log_beside("diagnostics", fmt::format("session={} fault: {}", session.text(), fault));
  return "The session ended because of an unexpected fault";
}

/// What the end of the connection means, which `failure` was the first to notice.
async::Awaitable<Ending> judge(const PeerLink& link, const Limits& limits, std::string failure) {
  const bool is_replaced = link.start.flags.hold_end.get();
  const bool peer_left = link.stage == Stage::open && co_await peer_has_left(link);
  if (peer_left && is_replaced) co_return Ending();
  if ((peer_left || is_replaced) && co_await is_told_to_end(link)) co_return Ending();
  if (peer_left) co_return Ending{Cause::peer_left, "The other computer has left the session"};
  const bool is_heard =
      link.connection().state().get() == rtc::PeerConnectionState::connected || limits.is_awaited(link);
  co_return Ending{is_heard ? Cause::given_up : Cause::broken, std::move(failure)};
}

async::Awaitable<Ending> carry(PeerLink& link) {
  Limits limits;
  std::optional<std::string> failure, fault;
  try {
    co_await supervise(link, limits);
  } catch (const EngineError& error) {
    failure = error.what();
  } catch (const std::exception& error) {
    fault = error.what();
  }
  co_await async::check_aborted();
  if (fault) failure = tell_fault(link.start.session_id, *fault);
  // At once: a key that the viewer held would go on repeating.
  co_await link.tasks.stop();
  Ending ending;
  if (failure) ending = co_await judge(link, limits, std::move(*failure));
  if (ending.cause == Cause::given_up || ending.cause == Cause::broken) link.start.flags.broken.raise();
  try {
    co_await close(link.transport);
  } catch (const EngineError& error) {
    if (ending.cause == Cause::told) ending = {Cause::given_up, error.what()};
  }
  co_return ending;
}

async::Awaitable<> report_end(session::RegistrationQueue registration, const session::Session& session,
                              session::command::PeerEnded end) {
  session::RegistrationCommand command = std::move(end);
  const async::Sent sent = co_await registration.send_within(3s, command);
  if (sent == async::Sent::full) session.permit().stop().raise();  // nobody there does any work
}

}  // namespace

async::Awaitable<> run_connection(PeerSessionStart start, std::optional<PreparedTransport> prepared) {
  const platform::ReturnMemoryAtEnd memory;
  const auto session = start.session;
  const session::ConnectionFlags flags = start.flags;
  const auto replaced = start.replaced;
  const session::RegistrationQueue registration = start.registration;
  const wire::LinkId id = start.session_id;
  Ending ending;

  if (!flags.stop.is_raised() && session->may_continue()) {
    std::optional<std::string> fault;
    try {
      const auto link = co_await begin(std::move(start), std::move(prepared));
      ending = co_await carry(*link);
    } catch (const EngineError& error) {
      ending = {Cause::given_up, error.what()};
    } catch (const std::exception& error) {
      fault = error.what();
    }
    co_await async::check_aborted();
    if (fault) ending = {Cause::given_up, tell_fault(id, *fault)};
    log_beside("peer", ending.cause == Cause::told
                           ? fmt::format("session={} ended cleanly", id.text())
                           : fmt::format("session={} ended with error: {}", id.text(), ending.sentence));
  }
  if (ends_session(ending.cause, other_connection(flags, replaced))) session->end();
  if (session->ended().is_raised()) session->part<MirrorTurns>()->close();
  flags.done.raise();
  co_await report_end(registration, *session, {std::move(ending), id});
}

}  // namespace zelto::peer
