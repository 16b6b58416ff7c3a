#include "rtc/sctp/association.hpp"

#include <algorithm>
#include <utility>

#include "rtc/sctp/channel.hpp"

namespace zelto::rtc {
namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

/// How long one slow reader may keep back what arrives for the others.
constexpr Duration reader_patience = seconds(1);

/// After our side of a stream is reset, the peer has this time to do the same.
constexpr Duration close_patience = seconds(3);

}  // namespace

SctpAssociation::SctpAssociation(std::function<void()> call) : doorbell_(std::make_shared<Doorbell>(std::move(call))) {}

SctpAssociation::~SctpAssociation() {
  doorbell_->remove();
  end(true);
}

void SctpAssociation::start(Instant now, DtlsRole role, std::uint16_t own_port, std::uint16_t peer_port) {
  if (phase_ != Phase::idle) return;
  now_ = now;
  role_ = role;
  phase_ = Phase::connecting;
  socket_.emplace(now, own_port, peer_port, [bell = doorbell_] { bell->ring(); });
  expect_timers();
}

void SctpAssociation::on_packet(Instant now, BytesView packet) {
  if (phase_ == Phase::idle || phase_ == Phase::over) return;
  now_ = now;
  socket_->on_packet(now, packet);
  proceed();
}

void SctpAssociation::on_deadline(Instant now) {
  doorbell_->answer();
  if (phase_ == Phase::idle || phase_ == Phase::over) return;
  now_ = now;
  socket_->on_time(now);
  if (deadline_ && *deadline_ <= now) deadline_.reset();
  proceed();
}

void SctpAssociation::proceed() {
  while (const auto number = socket_->take_arrived()) {
    const Stream* const stream = find(*number);
    if (stream != nullptr && stream->channel) ++stream->channel->arrived;
  }
  read();
  end_silent();
  expect_timers();
}

std::optional<BytesView> SctpAssociation::take_packet() {
  // Messages wait here and not in the library, so that an urgent one is not behind a long line of others.
  while (phase_ == Phase::connected && !socket_->has_packets() && socket_->has_room()) {
    if (!held_) held_ = next_message();
    if (!held_ || !socket_->send(*held_)) break;
    held_.reset();
  }
  if (!socket_ || !socket_->has_packets()) return std::nullopt;
  last_traffic_ = now_;
  expect_timers();
  return socket_->take_packet();
}

std::optional<SctpEvent> SctpAssociation::take_event() {
  if (events_.empty()) return std::nullopt;
  SctpEvent event = std::move(events_.front());
  events_.pop_front();
  return event;
}

DataChannel SctpAssociation::create_channel(ChannelSettings settings) {
  const auto channel = std::make_shared<Channel>(std::move(settings), doorbell_);
  open(channel);
  return DataChannel(channel);
}

void SctpAssociation::open(std::shared_ptr<Channel> channel) {
  Stream stream{.channel = std::move(channel)};
  if (phase_ == Phase::over) {
    stream.channel->end(true);
  } else if (phase_ != Phase::connected || open(stream)) {
    streams_.push_back(std::move(stream));
  }
}

void SctpAssociation::close(Instant now) {
  now_ = now;
  end(false);
}

void SctpAssociation::fail(Instant now) {
  now_ = now;
  end(true);
}

void SctpAssociation::end(bool failed) {
  if (phase_ == Phase::over) return;
  phase_ = Phase::over;
  read();  // what has arrived is kept, however far behind its reader is
  for (const Stream& stream : std::exchange(streams_, {})) {
    if (stream.channel) stream.channel->end(failed);
  }
  held_.reset();
  lagging_.reset();
  deadline_.reset();
  if (socket_) socket_->close(now_);
}

/// The library's timers need a steady tick while a message may have to be repeated, and until the peer's messages are
/// acknowledged. All else that can be lost may wait a little longer.
void SctpAssociation::expect_timers() {
  if (phase_ == Phase::over) return;
  const bool is_busy = phase_ == Phase::connecting || !socket_->is_idle() || now_ - last_traffic_ < milliseconds(50);
  Instant next = now_ + (is_busy ? milliseconds(10) : milliseconds(1000));
  if (lagging_) next = std::min(next, lagging_end_);
  deadline_ = deadline_ ? std::min(*deadline_, next) : next;
}

void SctpAssociation::read() {
  while (true) {
    const bool must_wait = lagging_ && !lagging_->has_caught_up() && !lagging_->close_wanted;
    if (must_wait && phase_ != Phase::over) {
      if (now_ < lagging_end_) return;
      end_lagging();
    }
    lagging_.reset();
    const auto event = socket_ ? socket_->receive() : std::nullopt;
    if (!event) return;
    last_traffic_ = now_;
    handle(*event);
  }
}

void SctpAssociation::handle(const SctpSocket::Event& event) {
  if (const auto* message = std::get_if<SctpSocket::Incoming>(&event)) {
    handle_message(*message);
  } else if (const auto* oversized = std::get_if<SctpSocket::Oversized>(&event)) {
    if (Stream* stream = find(oversized->stream)) end(*stream, true);
  } else if (const auto* reset = std::get_if<SctpSocket::Reset>(&event)) {
    handle_reset(*reset);
  } else if (const auto* connected = std::get_if<SctpSocket::Connected>(&event)) {
    handle_connection(connected->stream_limit);
  } else if (std::holds_alternative<SctpSocket::Closed>(event)) {
    end(false);
    events_.emplace_back(SctpClosed{});
  }
}

void SctpAssociation::handle_connection(std::uint16_t stream_limit) {
  if (phase_ != Phase::connecting) return;
  phase_ = Phase::connected;
  stream_limit_ = stream_limit;
  events_.emplace_back(SctpConnected{});
  for (Stream& stream : streams_) open(stream);
  std::erase_if(streams_, [](const Stream& stream) { return !stream.number; });
}

void SctpAssociation::handle_message(const SctpSocket::Incoming& message) {
  const auto [number, kind, bytes] = message;
  if (kind == MessageKind::control) return handle_announcement(number, bytes);
  const Stream* stream = find(number);
  if (stream == nullptr || !stream->channel) return;
  const bool is_text = kind == MessageKind::text || kind == MessageKind::empty_text;
  const bool is_empty = kind == MessageKind::empty_text || kind == MessageKind::empty_binary;
  if (!is_text && !is_empty && kind != MessageKind::binary) return;
  Channel& channel = *stream->channel;
  channel.deliver({.bytes = is_empty ? Bytes() : Bytes(bytes.begin(), bytes.end()), .is_text = is_text});
  if (!channel.is_overfull()) return;
  lagging_ = stream->channel;
  lagging_end_ = now_ + reader_patience;
}

void SctpAssociation::handle_announcement(std::uint16_t number, BytesView message) {
  Stream* known = find(number);
  if (is_acknowledgement(message)) {
    if (known != nullptr) known->may_overtake = true;
    return;
  }
  const std::uint16_t peers_half = role_ == DtlsRole::active ? 1 : 0;
  auto settings = read_announcement(message);
  if (!settings || number % 2 != peers_half) return;
  if (known != nullptr) {
    // The number may be free for the peer before the last word on its old channel has come.
    if (!known->is_reset_by_peer || !known->wants_reset) return;
    known->reset_at = now_;
    forget_closed();
  }
  const auto channel = std::make_shared<Channel>(std::move(*settings), doorbell_);
  streams_.push_back({.channel = channel, .number = number, .owes_acknowledgement = true, .may_overtake = true});
  channel->deliver_opened();
  events_.emplace_back(ChannelArrived{DataChannel(channel)});
}

void SctpAssociation::handle_reset(const SctpSocket::Reset& reset) {
  for (Stream& stream : streams_) {
    if (!stream.number || !reset.concerns(*stream.number)) continue;
    if (reset.is_by_peer) {
      stream.is_reset_by_peer = true;
      end(stream, false);
    } else if (stream.wants_reset) {
      stream.reset_at = now_;  // or refused, but then there is nothing more to ask for
    }
  }
  forget_closed();
}

/// Chooses what is sent next. Channels share the line by their priorities: each message moves its channel's turn on,
/// and the lowest turn is next. A channel that was silent is next at once, so a keystroke waits for one message at
/// most.
std::optional<SctpSocket::Outgoing> SctpAssociation::next_message() {
  constexpr std::uint64_t message_cost = 64;
  constexpr std::uint64_t scale = 1024;
  Stream* next = nullptr;
  for (Stream& stream : streams_) {
    if (!stream.channel) continue;
    if (auto notice = next_notice(stream)) return notice;
    if (stream.channel->outbox.is_empty()) continue;
    stream.turn = std::max(stream.turn, turn_);
    if (next == nullptr || stream.turn < next->turn) next = &stream;
  }
  if (next == nullptr) return std::nullopt;
  auto message = next->channel->outbox.take();
  if (!message) return std::nullopt;
  turn_ = next->turn;
  const std::uint64_t weight = std::max<std::uint64_t>(next->channel->settings.priority, 1);
  next->turn += (message->bytes.size() + message_cost) * scale / weight;
  SctpSocket::Outgoing outgoing{.stream = *next->number,
                                .is_unordered = !next->channel->settings.ordered && next->may_overtake,
                                .kind = message->is_text ? MessageKind::text : MessageKind::binary,
                                .bytes = std::move(message->bytes)};
  if (outgoing.bytes.empty()) {
    outgoing.kind = message->is_text ? MessageKind::empty_text : MessageKind::empty_binary;
    outgoing.bytes = {0};
  }
  return outgoing;
}

/// What the peer must hear of a channel itself. Also closes it once all is sent.
std::optional<SctpSocket::Outgoing> SctpAssociation::next_notice(Stream& stream) {
  Channel& channel = *stream.channel;
  if (std::exchange(stream.owes_announcement, false)) {
    return SctpSocket::Outgoing{*stream.number, false, MessageKind::control, write_announcement(channel.settings)};
  }
  if (std::exchange(stream.owes_acknowledgement, false)) {
    return SctpSocket::Outgoing{*stream.number, false, MessageKind::control, write_acknowledgement()};
  }
  if (channel.close_wanted && !stream.wants_reset && channel.outbox.is_empty()) reset(stream);
  return std::nullopt;
}

/// Ends our side of a stream.
void SctpAssociation::reset(Stream& stream) {
  stream.wants_reset = true;
  if (!socket_->reset(*stream.number)) stream.reset_at = now_;
}

/// Ends a channel that may have ended before. Its stream ends with it.
void SctpAssociation::end(Stream& stream, bool failed) {
  if (const auto channel = std::exchange(stream.channel, nullptr)) channel->end(failed);
  if (!stream.wants_reset) reset(stream);
}

/// Gives up the channel whose reader keeps all others waiting.
void SctpAssociation::end_lagging() {
  const auto stream = std::ranges::find(streams_, lagging_, &Stream::channel);
  if (stream != streams_.end()) end(*stream, true);
}

/// A peer that does not close its side of a channel leaves nobody waiting for it.
void SctpAssociation::end_silent() {
  for (Stream& stream : streams_) {
    if (stream.channel && stream.reset_at && now_ - *stream.reset_at >= close_patience) end(stream, false);
  }
}

SctpAssociation::Stream* SctpAssociation::find(std::uint16_t number) {
  const auto found = std::ranges::find(streams_, number, &Stream::number);
  return found == streams_.end() ? nullptr : &*found;
}

/// Gives a channel its place in a standing association, or ends it when there is none.
bool SctpAssociation::open(Stream& stream) {
  if (!assign_number(stream)) {
    stream.channel->end(true);
    return false;
  }
  stream.owes_announcement = !stream.channel->settings.negotiated;
  stream.may_overtake = !stream.owes_announcement;
  stream.channel->deliver_opened();
  return true;
}

/// The active side opens even streams, the other one odd ones. False when none is free.
bool SctpAssociation::assign_number(Stream& stream) {
  if (const auto& agreed = stream.channel->settings.negotiated) {
    if (*agreed >= stream_limit_ || find(*agreed) != nullptr) return false;
    stream.number = agreed;
    return true;
  }
  const std::uint16_t own_half = role_ == DtlsRole::active ? 0 : 1;
  for (int tried = 0; tried < stream_limit_; tried += 2) {
    if (next_number_ >= stream_limit_) next_number_ = 0;
    const std::uint16_t number = next_number_ + own_half;
    next_number_ += 2;
    if (number >= stream_limit_ || find(number) != nullptr) continue;
    stream.number = number;
    return true;
  }
  return false;
}

void SctpAssociation::forget_closed() {
  std::erase_if(streams_, [](const Stream& stream) { return stream.reset_at && stream.is_reset_by_peer; });
}

}  // namespace zelto::rtc
