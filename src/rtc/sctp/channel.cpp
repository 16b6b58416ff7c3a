/*
 * Moves a channel's messages between its handles and the association. Outgoing ones first reserve
 * room, then trade it for a place in the outbox, from which the reactor takes them; incoming ones
 * go through an event queue whose unread bytes are counted. The doorbell calls the reactor when
 * there is something new for it, and `watchers` wake senders that found no room.
 */
#include "rtc/sctp/channel.hpp"

#include <algorithm>
#include <limits>

namespace zelto::rtc {
namespace {

/// What a message costs beside its bytes, so that a flood of tiny ones is bounded too.
constexpr std::size_t overhead = 64;

}  // namespace

Outbox::Room Outbox::reserve(std::size_t size, std::size_t most_ahead) {
  // `size` must not exceed `capacity - overhead`, or the subtraction wraps. For 60,000 bytes the
  // limit is 202,080.
  const std::size_t most_filled = std::min(capacity - size - overhead, most_ahead);
  const std::lock_guard lock(mutex_);
  if (is_closed_) return Room::closed;
  if (filled_ > most_filled) {
    // Keeps the highest mark among those refused, so the easiest to satisfy is not left asleep;
    // the others are woken too, refused again and leave their mark anew.
    refused_above_ = std::max(refused_above_.value_or(0), most_filled);
    return Room::full;
  }
  filled_ += size + overhead;
  return Room::yes;
}

void Outbox::release(std::size_t size) {
  bool has_room;
  {
    const std::lock_guard lock(mutex_);
    has_room = free(size + overhead);
  }
  // Outside the lock, since a woken sender may come back for the mutex.
  if (has_room) watchers.wake_all();
}

Outbox::Added Outbox::put(ChannelMessage message, std::size_t reserved) {
  bool has_room;
  bool is_first;
  {
    const std::lock_guard lock(mutex_);
    if (is_closed_) return Added::no;
    is_first = messages_.empty();
    filled_ += message.bytes.size() + overhead;
    waiting_bytes_ += message.bytes.size();
    messages_.push_back(std::move(message));
    ++count_;
    // A reservation of 1,000 used by 600 bytes gives 400 back.
    has_room = free(reserved + overhead);
  }
  if (has_room) watchers.wake_all();
  return is_first ? Added::first : Added::behind_others;
}

std::optional<ChannelMessage> Outbox::take() {
  std::optional<ChannelMessage> message;
  bool has_room;
  {
    const std::lock_guard lock(mutex_);
    if (messages_.empty()) return std::nullopt;
    message = std::move(messages_.front());
    messages_.pop_front();
    --count_;
    waiting_bytes_ -= message->bytes.size();
    has_room = free(message->bytes.size() + overhead);
  }
  if (has_room) watchers.wake_all();
  return message;
}

// Called with the mutex held. Clearing the mark lets one wake answer the refusals so far.
bool Outbox::free(std::size_t size) {
  filled_ -= size;
  if (!refused_above_ || filled_ > *refused_above_) return false;
  refused_above_.reset();
  return true;
}

void Outbox::close() {
  {
    const std::lock_guard lock(mutex_);
    is_closed_ = true;
  }
  watchers.wake_all();
}

void Outbox::clear() {
  close();
  // Declared before the lock, so the messages are destroyed after it is released.
  std::deque<ChannelMessage> dropped;
  const std::lock_guard lock(mutex_);
  dropped.swap(messages_);
  count_ = 0;
  waiting_bytes_ = 0;
}

Channel::Channel(ChannelSettings chosen, std::shared_ptr<Doorbell> bell)
    : settings(std::move(chosen)), doorbell(std::move(bell)) {
  // The bytes are bounded by `most_unread`, so the count needs no bound.
  auto ends = async::make_queue<ChannelEvent>(std::numeric_limits<std::size_t>::max());
  sender = std::move(ends.sender);
  receiver = std::move(ends.receiver);
}

void Channel::deliver(ChannelMessage message) {
  if (close_wanted) return;
  // Counted before the reader can see it, or a quick take_event() could take the count below zero.
  unread += message.bytes.size() + overhead;
  sender.try_send(std::move(message));
}

void Channel::end(bool failed) {
  outbox.clear();
  sender.try_send(ChannelClosed{failed});
  sender = {};
  has_ended.set(true);
}

std::optional<std::optional<ChannelEvent>> Channel::take_event() {
  auto taken = receiver.try_take();
  if (taken && *taken) {
    if (const auto* message = std::get_if<ChannelMessage>(&**taken)) {
      const std::size_t size = message->bytes.size() + overhead;
      const std::size_t before = unread.fetch_sub(size);
      // Rings only for the take that crosses half: 530,000 less 10,064 is 519,936, below 524,288.
      if (before > most_unread / 2 && before - size <= most_unread / 2) doorbell->ring();
    }
  }
  return taken;
}

/// The reactor looks by itself while messages wait for the line, so only the first one calls it.
bool Channel::send(ChannelMessage message, std::size_t reserved) {
  const Outbox::Added added = outbox.put(std::move(message), reserved);
  if (added == Outbox::Added::first) doorbell->ring();
  return added != Outbox::Added::no;
}

void Channel::request_close() {
  // Only the first call acts; messages put before it stay in the outbox to be sent.
  if (close_wanted.exchange(true)) return;
  outbox.close();
  doorbell->ring();
}

}  // namespace zelto::rtc
