/*
 * Carries messages from callers into a channel and its events back out. Sending has two steps: a
 * ChannelRoom reserves bytes in the outbox, and the Reservation it gives then hands message and
 * reserved size to the channel, or releases the bytes when dropped. Waiting happens in the first
 * step alone, so giving up there leaves nothing queued. Events take the other way, from the
 * channel's receiver through try_take().
 */
#include "rtc/sctp/data_channel.hpp"

#include <stdexcept>

#include "rtc/sctp/channel.hpp"

namespace zelto::rtc {

Reservation::Reservation(std::shared_ptr<Channel> channel, std::size_t size)
    : channel_(std::move(channel)), size_(size) {}

// Swapping leaves the old room with `other`, whose destructor releases it.
Reservation& Reservation::operator=(Reservation&& other) noexcept {
  std::swap(channel_, other.channel_);
  std::swap(size_, other.size_);
  return *this;
}

Reservation::~Reservation() {
  if (channel_) channel_->outbox.release(size_);
}

bool Reservation::send(Bytes message, bool is_text) && {
  if (message.size() > DataChannel::longest_message) throw std::length_error("a data channel message is too long");
  // Emptied first, so that the destructor does not release room that is now the channel's concern.
  // After the throw above it is still set, and the room is given back.
  const auto channel = std::exchange(channel_, nullptr);
  return channel && channel->send({std::move(message), is_text}, size_);
}

std::optional<Reservation> ChannelRoom::try_take() {
  if (size_ > DataChannel::longest_message) throw std::length_error("a data channel message is too long");
  switch (channel_->outbox.reserve(size_, most_ahead_)) {
    case Outbox::Room::full:
      return std::nullopt;
    case Outbox::Room::closed:
      // Without a channel, send() returns false, so whoever waits for room learns of the closing
      // instead of waiting on.
      return Reservation(nullptr, 0);
    case Outbox::Room::yes:
      break;
  }
  return Reservation(channel_, size_);
}

async::WatchList* ChannelRoom::watchers() {
  return &channel_->outbox.watchers;
}

// The handles have a count of their own: when it reaches zero, the deleter asks for the close and
// frees nothing, while its captured pointer keeps the Channel alive. Rooms and reservations made
// from a handle share this count, so they put off the close, too.
DataChannel::DataChannel(const std::shared_ptr<Channel>& channel)
    : channel_(channel.get(), [channel](Channel*) { channel->request_close(); }) {}

const ChannelSettings& DataChannel::settings() const {
  return channel_->settings;
}

std::size_t DataChannel::waiting_bytes() const {
  return channel_->outbox.waiting_bytes();
}

std::size_t DataChannel::arrived() const {
  return channel_->arrived;
}

std::optional<DataChannel::value_type> DataChannel::try_take() {
  return channel_->take_event();
}

async::WatchList* DataChannel::watchers() {
  return channel_->receiver.watchers();
}

async::Awaitable<std::optional<ChannelEvent>> DataChannel::next_event() {
  co_await async::check_aborted();
  if (auto taken = try_take()) co_return std::move(*taken);
  co_return co_await async::take(*this);
}

async::Awaitable<bool> DataChannel::send(Bytes message, bool is_text) {
  co_await async::check_aborted();
  ChannelRoom free = room(message.size());
  std::optional<Reservation> reserved = free.try_take();
  if (!reserved) reserved = co_await async::take(free);
  co_return std::move(*reserved).send(std::move(message), is_text);
}

async::Awaitable<> DataChannel::close() {
  channel_->request_close();
  auto ended = channel_->has_ended.values();
  // Goes through the values of has_ended until one is true.
  while (!co_await async::take(ended)) {
  }
}

}  // namespace zelto::rtc
