#pragma once

#include <memory>
#include <optional>
#include <utility>
#include <variant>

#include "async/race.hpp"
#include "rtc/sctp/announcement.hpp"

namespace zelto::rtc {

struct Channel;

struct ChannelOpened {};
struct ChannelMessage {
  Bytes bytes;
  bool is_text = false;
};
/// The last event of a channel. `failed` when the connection was lost or the peer broke the rules, not when either side
/// closed the channel or the connection.
struct ChannelClosed {
  bool failed = false;
};
using ChannelEvent = std::variant<ChannelOpened, ChannelMessage, ChannelClosed>;

/// Room for one message in a channel's buffer, held until it is used or dropped.
class Reservation {
public:
  Reservation(std::shared_ptr<Channel> channel, std::size_t size);
  Reservation(Reservation&& other) noexcept : channel_(std::move(other.channel_)), size_(other.size_) {}
  Reservation& operator=(Reservation&& other) noexcept;
  ~Reservation();

  /// Queues the message at once; it cannot be withdrawn. False when the channel is closed.
  bool send(Bytes message, bool is_text = false) &&;

private:
  std::shared_ptr<Channel> channel_;
  std::size_t size_ = 0;
};

/// A source of room for one message of `size` bytes. A closed channel has room at once, but takes nothing.
class ChannelRoom {
public:
  using value_type = Reservation;
  ChannelRoom(std::shared_ptr<Channel> channel, std::size_t size, std::size_t most_ahead)
      : channel_(std::move(channel)), size_(size), most_ahead_(most_ahead) {}
  std::optional<Reservation> try_take();
  async::WatchList* watchers();

private:
  std::shared_ptr<Channel> channel_;
  std::size_t size_;
  std::size_t most_ahead_;
};

/// One end of a data channel, usable from every thread. Copies share it; the last one to go closes the channel. As a
/// source it gives the channel's events in order: opened, messages, closed; and then nothing for good.
class DataChannel {
public:
  static constexpr std::size_t longest_message = 65'536;

  using value_type = std::optional<ChannelEvent>;

  explicit DataChannel(const std::shared_ptr<Channel>& channel);

  const ChannelSettings& settings() const;

  std::optional<value_type> try_take();
  async::WatchList* watchers();
  async::Awaitable<std::optional<ChannelEvent>> next_event();

  /// Waits for room, then queues the message: whoever gives up waiting has sent nothing. False when the channel is
  /// closed. One call is one message at the peer.
  async::Awaitable<bool> send(Bytes message, bool is_text = false);

  /// Room for a message that is only made once it can be sent: `co_await race(channel.room(size), after(limit))`.
  ChannelRoom room(std::size_t size) const { return room(size, SIZE_MAX); }
  /// The same, but not before at most `most_ahead` bytes wait on this channel: whoever sends much and is in no hurry
  /// leaves the way free for others.
  ChannelRoom room(std::size_t size, std::size_t most_ahead) const { return {channel_, size, most_ahead}; }

  /// How much waits unsent: what comes now is behind it.
  std::size_t waiting_bytes() const;

  /// How many of the messages that were sent here the peer is known to have, in their order.
  std::size_t arrived() const;

  /// Sends what is queued, closes the channel at both ends and waits for that. It may be called again, and goes on when
  /// nobody waits. From now on incoming messages are dropped.
  async::Awaitable<> close();

private:
  std::shared_ptr<Channel> channel_;
};

}  // namespace zelto::rtc
