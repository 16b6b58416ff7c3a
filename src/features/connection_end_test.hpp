/*
 * Sets up a real peer connection on the local machine, with record keys and data channels, so that
 * tests can join two ends without a server between them. The descriptions pass as strings: offer
 * on one end, answer on the other, take on the first, then until_connected on both. Channels that
 * the peer opens go from the event handler through a queue to a task, which hands them to the
 * connection's data channels. At the end, close stops that task before it closes the peer
 * connection.
 */
#pragma once

#include <memory>
#include <string>
#include <utility>

#include "async/task_group.hpp"
#include "rtc/peer_connection.hpp"
#include "session/connection/live_connection.hpp"

namespace zelto::features {

/// One end of a connection between the two computers of a session, without screens and without a proof of who they are:
/// for tests and measurements of everything else that a connection carries.
class ConnectionEnd {
public:
  ConnectionEnd(session::EngineCore core, std::shared_ptr<session::Session> session, const async::Executor& executor)
      : tasks(executor) {
    // Port 0 lets the system choose a free one, so several ends can exist side by side.
    rtc::PeerConnectionOptions options{.handler = events_, .bind_address = "127.0.0.1:0"};
    options.media_engine.register_default_codecs();
    peer_connection = std::make_shared<rtc::PeerConnection>(std::move(options));
    // Both ends know the same two fixed keys, and the host takes them in the opposite order from
    // the viewer, so that the ends fit together.
    const Bytes one(32, 1), other(32, 2);
    // is_host is copied now because session has been moved from by the time the channels are made.
    const auto channel = [&, is_host = session->facts.is_host] {
      return is_host ? wire::RecordChannel({}, {}, one, other) : wire::RecordChannel({}, {}, other, one);
    };
    live.core = std::move(core);
    live.session = std::move(session);
    live.grant.files = true;
    live.channels = std::make_shared<session::DataChannels>(peer_connection);
    live.keys = std::make_shared<wire::SessionRecordKeys>(wire::SessionRecordKeys{channel(), channel(), channel()});
    // Started last, since the task needs the data channels made above.
    tasks.start(pass_channels(events_, live.channels));
  }

  // The viewer offers, the host answers, and the viewer takes that.

  async::Awaitable<std::string> offer() {
    // An offer describes a data connection only if a channel exists before it is created.
    const rtc::DataChannel first = peer_connection->create_data_channel({.label = "first"});
    co_return co_await describe(peer_connection->create_offer());
  }
  async::Awaitable<std::string> answer(std::string offer) {
    // The offer has to be in place before an answer to it can be created.
    expect(peer_connection->set_remote_description(rtc::read_description(offer).value()));
    co_return co_await describe(peer_connection->create_answer());
  }
  void take(const std::string& answer) {
    expect(peer_connection->set_remote_description(rtc::read_description(answer).value()));
  }

  async::Awaitable<> until_connected() const {
    auto states = peer_connection->state().values();
    while (co_await async::take(states) != rtc::PeerConnectionState::connected) continue;
  }

  /// Ends it with everything on it.
  async::Awaitable<> close() {
    co_await tasks.stop();
    co_await peer_connection->close();
  }

private:
  struct Events : rtc::PeerConnectionHandler {
    void on_gathering_state(rtc::GatheringState state) override { gathering.set(state); }
    // try_send returns at once, so the callback does not hold up the peer connection.
    void on_data_channel(rtc::DataChannel channel) override { channels.sender.try_send(std::move(channel)); }

    async::Cell<rtc::GatheringState> gathering{rtc::GatheringState::fresh};
    async::QueueEnds<rtc::DataChannel> channels = async::make_queue<rtc::DataChannel>(8);
  };

  // The parameters are taken by value so that the coroutine keeps both objects alive. The events
  // own both ends of the queue, so it is tasks.stop() that ends this loop.
  static async::Awaitable<> pass_channels(std::shared_ptr<Events> events,
                                          std::shared_ptr<session::DataChannels> channels) {
    while (auto channel = co_await events->channels.receiver.receive()) {
      channels->on_opened_by_peer(std::move(*channel));
    }
  }

  static void expect(const rtc::PeerConnection::Result<>& result) { require(result.has_value(), "No connection"); }

  async::Awaitable<std::string> describe(rtc::PeerConnection::Result<rtc::SessionDescription> description) {
    // This starts the gathering of addresses. Only the local description read after its end holds
    // them all, so none has to be sent later.
    expect(peer_connection->set_local_description(description.value()));
    auto gathering = events_->gathering.values();
    while (co_await async::take(gathering) != rtc::GatheringState::complete) continue;
    co_return rtc::write_description(peer_connection->local_description().value());
  }

  const std::shared_ptr<Events> events_ = std::make_shared<Events>();

public:
  std::shared_ptr<rtc::PeerConnection> peer_connection;
  session::LiveConnection live;
  async::TaskGroup tasks;
};

/// What lasts of a session, with time left.
inline std::shared_ptr<session::Session> new_session(session::SessionFacts facts) {
  const session::SessionPermit permit;
  // The permit ends by two clocks, wall time and time since boot, and both get the same 7 hours,
  // which are 25200 seconds.
  constexpr std::chrono::hours time(7);
  permit.set(unix_seconds() + std::chrono::seconds(time).count(), BootClock::now() + time);
  auto session = std::make_shared<session::Session>(std::move(facts), permit);
  session->set_peer_expiry(unix_seconds() + std::chrono::seconds(time).count());
  return session;
}

}  // namespace zelto::features
