#pragma once

#include <atomic>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>

#include "async/cell.hpp"
#include "async/queue.hpp"
#include "rtc/doorbell.hpp"
#include "rtc/sctp/data_channel.hpp"

namespace zelto::rtc {

/// What a channel has still to send: bounded, filled from any thread, emptied by the reactor.
class Outbox {
public:
  static constexpr std::size_t capacity = 256 * 1024;

  enum class Room { yes, full, closed };
  /// Also full while more than `most_ahead` bytes wait.
  Room reserve(std::size_t size, std::size_t most_ahead = capacity);
  void release(std::size_t size);
  enum class Added { no, first, behind_others };
  /// Uses what was reserved. Not when the channel is closed.
  Added put(ChannelMessage message, std::size_t reserved);

  bool is_empty() const { return count_.load() == 0; }
  std::size_t waiting_bytes() const { return waiting_bytes_.load(); }
  std::optional<ChannelMessage> take();

  /// Refuses what comes from now on.
  void close();
  /// Also drops what is there.
  void clear();

  async::WatchList watchers;

private:
  /// Notes that room became free. True when it is time to wake the senders that were refused.
  bool free(std::size_t size);

  std::mutex mutex_;
  std::deque<ChannelMessage> messages_;
  std::atomic<std::size_t> count_ = 0;
  std::atomic<std::size_t> waiting_bytes_ = 0;
  std::size_t filled_ = 0;
  std::optional<std::size_t> refused_above_;  // with so much in it there is room again for somebody
  bool is_closed_ = false;
};

/// What the handles of a channel and its association share.
struct Channel {
  Channel(ChannelSettings settings, std::shared_ptr<Doorbell> doorbell);

  const ChannelSettings settings;
  const std::shared_ptr<Doorbell> doorbell;

  Outbox outbox;
  std::atomic<std::size_t> arrived = 0;  // messages, at the peer
  std::atomic<bool> close_wanted = false;
  async::Cell<bool> has_ended;

  /// The association's side of the events.
  void deliver(ChannelMessage message);
  void deliver_opened() { sender.try_send(ChannelOpened{}); }
  void end(bool failed);
  /// True when a reader lags so far behind that nothing more should be taken off the line.
  bool is_overfull() const { return unread.load() > most_unread; }
  bool has_caught_up() const { return unread.load() <= most_unread / 2; }

  /// The side of the handles.
  bool send(ChannelMessage message, std::size_t reserved);
  std::optional<std::optional<ChannelEvent>> take_event();
  void request_close();

  static constexpr std::size_t most_unread = 1024 * 1024;
  std::atomic<std::size_t> unread = 0;
  async::QueueSender<ChannelEvent> sender;
  async::QueueReceiver<ChannelEvent> receiver;
};

}  // namespace zelto::rtc
