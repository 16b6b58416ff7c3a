#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <memory>
#include <utility>

#include "async/runtime.hpp"
#include "async/task_group.hpp"
#include "async/within.hpp"
#include "rtc/peer_connection.hpp"
#include "session/live_connection.hpp"

namespace zelto::features {

/// The two computers of a session in one process, without screens, for tests of what a connection carries.
class JoinedComputers {
public:
  /// One end of a connection, with the tasks that use it.
  struct End {
    explicit End(const async::Executor& executor) : tasks(executor) {}

    std::shared_ptr<rtc::PeerConnection> peer_connection;
    session::LiveConnection live;
    async::TaskGroup tasks;
  };
  struct Connection {
    std::unique_ptr<End> host, viewer;
  };

  explicit JoinedComputers(const session::Decision& grants = {.files = true, .chat = true}) {
    session::SessionPermit permit;
    permit.set(unix_seconds() + 900, BootClock::now() + std::chrono::seconds(900));
    const Uuid id = Uuid::random();
    for (const bool is_host : {true, false}) {
      auto& session = is_host ? host : viewer;
      session = std::make_shared<session::Session>(
          session::SessionFacts{.peer_id = id, .is_host = is_host, .grants = is_host ? grants : session::Decision()},
          permit);
      session->set_peer_expiry(unix_seconds() + 900);
    }
  }

  /// Waits for a test's own step.
  template <class T>
  T run(async::Awaitable<T> body) const {
    return runtime_.spawn(std::move(body)).wait().value();
  }

  Connection connect() const { return run(join()); }

  /// Ends a connection with everything on it, as when its line is cut.
  void cut(Connection& connection) const {
    run([](Connection ends) -> async::Awaitable<> {
      for (End* const end : {ends.host.get(), ends.viewer.get()}) co_await end->tasks.stop();
      for (End* const end : {ends.host.get(), ends.viewer.get()}) co_await end->peer_connection->close();
    }(std::move(connection)));
  }

private:
  struct Events : rtc::PeerConnectionHandler {
    void on_gathering_state(rtc::GatheringState state) override { gathering.set(state); }
    void on_data_channel(rtc::DataChannel channel) override { channels.sender.try_send(std::move(channel)); }

    async::Cell<rtc::GatheringState> gathering{rtc::GatheringState::fresh};
    async::QueueEnds<rtc::DataChannel> channels = async::make_queue<rtc::DataChannel>(8);
  };

  static async::Awaitable<> pass_channels(std::shared_ptr<Events> events,
                                          std::shared_ptr<session::DataChannels> channels) {
    while (auto channel = co_await events->channels.receiver.receive()) {
      channels->on_opened_by_peer(std::move(*channel));
    }
  }

  async::Awaitable<std::unique_ptr<End>> make_end(std::shared_ptr<session::Session> session,
                                                  std::shared_ptr<Events> events) const {
    auto end = std::make_unique<End>(co_await boost::asio::this_coro::executor);
    rtc::PeerConnectionOptions options{.handler = events, .bind_address = "127.0.0.1:0"};
    options.media_engine.register_default_codecs();
    end->peer_connection = std::make_shared<rtc::PeerConnection>(std::move(options));
    const Bytes one(32, 1), other(32, 2);
    const auto channel = [&, is_host = session->facts.is_host] {
      return is_host ? wire::RecordChannel({}, {}, one, other) : wire::RecordChannel({}, {}, other, one);
    };
    end->live.core = session->facts.is_host ? host_core : viewer_core;
    end->live.session = std::move(session);
    end->live.grant.files = host->facts.grants.files;
    end->live.channels = std::make_shared<session::DataChannels>(end->peer_connection);
    end->live.keys =
        std::make_shared<wire::SessionRecordKeys>(wire::SessionRecordKeys{channel(), channel(), channel()});
    end->tasks.start(pass_channels(std::move(events), end->live.channels));
    co_return end;
  }

  async::Awaitable<Connection> join() const {
    const auto host_events = std::make_shared<Events>(), viewer_events = std::make_shared<Events>();
    Connection ends{co_await make_end(host, host_events), co_await make_end(viewer, viewer_events)};
    rtc::PeerConnection &offerer = *ends.viewer->peer_connection, &answerer = *ends.host->peer_connection;
    const rtc::DataChannel first = offerer.create_data_channel({.label = "first"});
    const auto offer = offerer.create_offer().value();
    EXPECT_TRUE(offerer.set_local_description(offer));
    EXPECT_TRUE(answerer.set_remote_description(rtc::read_description(rtc::write_description(offer)).value()));
    const auto answer = answerer.create_answer().value();
    EXPECT_TRUE(answerer.set_local_description(answer));
    EXPECT_TRUE(offerer.set_remote_description(rtc::read_description(rtc::write_description(answer)).value()));
    co_await tell_addresses(offerer, *viewer_events, answerer);
    co_await tell_addresses(answerer, *host_events, offerer);
    for (const rtc::PeerConnection* const side : {&offerer, &answerer}) {
      auto states = side->state().values();
      while (co_await async::take(states) != rtc::PeerConnectionState::connected) continue;
    }
    co_return ends;
  }

  static async::Awaitable<> tell_addresses(const rtc::PeerConnection& from, const Events& events,
                                           rtc::PeerConnection& to) {
    auto gathering = events.gathering.values();
    while (co_await async::take(gathering) != rtc::GatheringState::complete) continue;
    const auto description = from.local_description();
    for (const std::string& candidate : description->sections.front().transport.candidates) {
      EXPECT_TRUE(to.add_remote_candidate(candidate));
    }
  }

  const async::Runtime runtime_{{.name = "joined"}};

public:
  std::shared_ptr<session::Session> host, viewer;
  const session::EngineCore host_core{}, viewer_core{};
};

}  // namespace zelto::features
