#pragma once

#include <chrono>
#include <cstdint>

#include "async/awaitable.hpp"
#include "async/queue.hpp"
#include "base/secret.hpp"
#include "rtc/sctp/data_channel.hpp"
#include "wire/record_channel.hpp"

namespace zelto::session {

/// Carries records over one data channel of a session, each sealed for this peer. Everybody who sends something on the
/// channel shares one of these, since records are only good in the order of sealing. Belongs to the connection's
/// thread.
class SealedChannel {
public:
  struct Sentences {
    const char* invalid;
    const char* closed;
  };

  /// Longer messages of the peer are not even opened.
  static constexpr std::size_t largest_message = wire::max_record_plaintext + wire::record_overhead;

  SealedChannel(rtc::DataChannel channel, wire::RecordChannel records, Sentences sentences,
                std::size_t longest = largest_message)
      : channel_(std::move(channel)), records_(std::move(records)), sentences_(sentences), longest_(longest) {}

  /// Waits for room at most this long. A record that is not sent has not been sealed either, so that the next one is
  /// good. Throws `RecordChannelError`.
  async::Awaitable<async::Sent> send(BytesView record, Duration limit = std::chrono::seconds(2)) {
    return send_behind(SIZE_MAX, record, limit);
  }
  /// The same, but not before at most `most_ahead` bytes wait on the channel: for who sends much, so that others are
  /// soon on their way.
  async::Awaitable<async::Sent> send_behind(std::size_t most_ahead, BytesView record, Duration limit);

  /// The next record from the peer. Throws an `EngineError` when there is none, or no good one.
  async::Awaitable<SecretBytes> receive();

  /// How many of the records that were sent the peer is known to have.
  std::size_t arrived() const { return channel_.arrived(); }

  /// Takes no more records, delivers those that it took, and closes the channel. Whoever calls it sets a limit.
  async::Awaitable<> close() { return channel_.close(); }

private:
  rtc::DataChannel channel_;
  wire::RecordChannel records_;
  Sentences sentences_;
  std::size_t longest_;
};

/// The channel for the small records of a session: permissions, input, reports, the clipboard.
class ControlLink : public SealedChannel {
public:
  ControlLink(rtc::DataChannel channel, wire::RecordChannel records)
      : SealedChannel(std::move(channel), std::move(records),
                      {"Invalid remote control record", "Remote control transport closed"}) {}
};

}  // namespace zelto::session
