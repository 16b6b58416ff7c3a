#pragma once

#include <chrono>

#include "async/awaitable.hpp"
#include "async/queue.hpp"
#include "base/secret.hpp"
#include "peer/transport/ready_transport.hpp"
#include "rtc/sctp/data_channel.hpp"
#include "wire/record_channel.hpp"

namespace zelto::peer {

/// Whether a channel that the peer opened is what both sides expect as their control channel.
bool is_control_channel(const rtc::ChannelSettings& settings);

/// Throws an `EngineError` when that will never be.
async::Awaitable<> until_open(rtc::DataChannel& channel);

/// Carries the small records of a session, each sealed for this peer. Everybody who sends something shares one link,
/// since records are only good in the order of sealing. Belongs to the session's thread.
class ControlLink {
public:
  ControlLink(rtc::DataChannel channel, wire::RecordChannel records)
      : channel_(std::move(channel)), records_(std::move(records)) {}

  /// Waits for room at most this long. A record that is not sent has not been sealed either, so that the next one is
  /// good. Throws `RecordChannelError`.
  async::Awaitable<async::Sent> send(BytesView record, Duration limit = std::chrono::seconds(2));

  /// The next record from the peer. Throws an `EngineError` when there is none, or no good one.
  async::Awaitable<SecretBytes> receive();

private:
  rtc::DataChannel channel_;
  wire::RecordChannel records_;
};

}  // namespace zelto::peer
