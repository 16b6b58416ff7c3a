#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "async/queue.hpp"
#include "base/error.hpp"
#include "rtc/peer_connection.hpp"

namespace zelto::session {

/// Whether a channel that the peer opened is as both sides expect those of a session: in order, without loss, and
/// announced.
inline bool is_session_channel(const rtc::ChannelSettings& settings, std::string_view label) {
  return settings.label == label && settings.ordered && !settings.max_packet_lifetime && !settings.max_retransmits &&
         settings.protocol.empty() && !settings.negotiated;
}

/// Ends with an `EngineError` with this sentence when the channel will never open.
inline async::Awaitable<> until_open(rtc::DataChannel& channel, std::string_view sentence) {
  const auto event = co_await channel.next_event();
  require(event && std::holds_alternative<rtc::ChannelOpened>(*event), sentence);
}

/// The data channels of a connection beside the one for control records. One side opens a channel, the other waits for
/// it under the same label. Belongs to the connection's thread.
class DataChannels {
public:
  explicit DataChannels(std::shared_ptr<rtc::PeerConnection> connection) : connection_(std::move(connection)) {}

  /// In order and without loss, as both sides expect.
  rtc::DataChannel open(std::string label) { return connection_->create_data_channel({.label = std::move(label)}); }

  /// The next one that the peer opens under this label. Whoever waits sets a limit. It is the peer's work, so look at
  /// its settings before using it.
  async::Awaitable<rtc::DataChannel> accept(std::string label) {
    co_return (co_await async::take(waiting_for(label).receiver)).value();
  }

  /// Those that nobody would wait for are closed.
  void on_opened_by_peer(rtc::DataChannel channel) {
    const std::string& label = channel.settings().label;
    if (waiting_.contains(label) || waiting_.size() < most_labels) waiting_for(label).sender.try_send(channel);
  }

private:
  static constexpr std::size_t most_labels = 8;

  async::QueueEnds<rtc::DataChannel>& waiting_for(const std::string& label) {
    const auto known = waiting_.find(label);
    return known != waiting_.end() ? known->second
                                   : waiting_.emplace(label, async::make_queue<rtc::DataChannel>(1)).first->second;
  }

  std::shared_ptr<rtc::PeerConnection> connection_;
  std::map<std::string, async::QueueEnds<rtc::DataChannel>> waiting_;
};

}  // namespace zelto::session
