#include "rtc/sctp/association.hpp"

#include <arpa/inet.h>
#include <usrsctp.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <stdexcept>

#include "rtc/sctp/channel.hpp"

namespace zelto::rtc {
namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

/// What the payload identifier of a message says of its contents.
enum Kind : std::uint32_t { control = 50, text = 51, binary = 53, empty_text = 56, empty_binary = 57 };

constexpr std::uint16_t most_streams = 256;

/// Bounds what is sent but not yet acknowledged: the speed times the round trip.
constexpr int library_buffer = 4 * 1024 * 1024;

template <class T>
T read_as(BytesView bytes) {
  T value = {};
  std::memcpy(&value, bytes.data(), std::min(sizeof(T), bytes.size()));
  return value;
}

}  // namespace

/// A turn in the library that also takes over what it sent for us meanwhile.
class SctpAssociation::Turn : SctpLibrary::Turn {
public:
  explicit Turn(SctpAssociation& association) : SctpLibrary::Turn(association, association.now_) {
    while (const auto packet = association.strays_.take()) association.queue(*packet);
  }
};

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
  open_socket(own_port, peer_port);
  expect_timers();
}

void SctpAssociation::on_packet(Instant now, BytesView packet) {
  if (socket_ == nullptr) return;
  now_ = now;
  flight_.on_received(now, packet);
  {
    const Turn turn(*this);
    usrsctp_conninput(address_, packet.data(), packet.size(), 0);
  }
  read();
  expect_timers();
}

void SctpAssociation::on_deadline(Instant now) {
  doorbell_->answer();
  if (socket_ == nullptr) return;
  now_ = now;
  {
    const Turn turn(*this);
  }
  read();
  if (deadline_ && *deadline_ <= now) deadline_.reset();
  expect_timers();
}

std::optional<BytesView> SctpAssociation::take_packet() {
  // Messages wait here and not in the library, so that an urgent one is not behind a long line of others.
  while (packets_.empty() && phase_ == Phase::connected && unsent_ == 0 && flight_.has_room()) {
    if (!held_) held_ = next_message();
    if (!held_ || !transmit(*held_)) break;
    held_.reset();
  }
  if (packets_.empty()) return std::nullopt;
  last_traffic_ = now_;
  expect_timers();
  return packets_.take();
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
  if (phase_ == Phase::over || (phase_ == Phase::connected && !assign_number(stream))) {
    stream.channel->end(true);
  } else {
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
    if (!stream.channel->has_ended.get()) stream.channel->end(failed);
  }
  held_.reset();
  lagging_.reset();
  deadline_.reset();
  close_socket();
}

void SctpAssociation::open_socket(std::uint16_t own_port, std::uint16_t peer_port) {
  const Turn turn(*this);
  address_ = SctpLibrary::enter(*this);
  socket_ = usrsctp_socket(AF_CONN, SOCK_STREAM, IPPROTO_SCTP, nullptr, nullptr, 0, nullptr);
  if (socket_ == nullptr) throw std::runtime_error("cannot open an SCTP socket");
  const auto set = [&](int level, int option, const auto& value) {
    if (usrsctp_setsockopt(socket_, level, option, &value, sizeof value) != 0) {
      throw std::runtime_error("cannot set up an SCTP socket");
    }
  };
  usrsctp_set_non_blocking(socket_, 1);
  set(SOL_SOCKET, SO_SNDBUF, library_buffer);
  set(SOL_SOCKET, SO_RCVBUF, library_buffer);
  set(SOL_SOCKET, SO_LINGER, linger{.l_onoff = 1, .l_linger = 0});  // an end is an abort
  set(IPPROTO_SCTP, SCTP_NODELAY, 1);
  set(IPPROTO_SCTP, SCTP_RECVRCVINFO, 1);
  set(IPPROTO_SCTP, SCTP_FRAGMENT_INTERLEAVE, 0);
  set(IPPROTO_SCTP, SCTP_PARTIAL_DELIVERY_POINT, static_cast<std::uint32_t>(2 * DataChannel::longest_message));
  set(IPPROTO_SCTP, SCTP_INITMSG,
      sctp_initmsg{.sinit_num_ostreams = most_streams, .sinit_max_instreams = most_streams});
  set(IPPROTO_SCTP, SCTP_ENABLE_STREAM_RESET, sctp_assoc_value{.assoc_value = SCTP_ENABLE_RESET_STREAM_REQ});
  for (const std::uint16_t event : {SCTP_ASSOC_CHANGE, SCTP_STREAM_RESET_EVENT, SCTP_PARTIAL_DELIVERY_EVENT}) {
    set(IPPROTO_SCTP, SCTP_EVENT, sctp_event{.se_type = event, .se_on = 1});
  }

  sockaddr_conn address = {};
  address.sconn_family = AF_CONN;
  address.sconn_addr = address_;
  address.sconn_port = htons(own_port);
  if (usrsctp_bind(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) {
    throw std::runtime_error("cannot bind an SCTP socket");
  }
  address.sconn_port = htons(peer_port);
  if (usrsctp_connect(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 && errno != EINPROGRESS) {
    throw std::runtime_error("cannot connect an SCTP socket");
  }
  constexpr std::size_t common_header = 12;
  sctp_paddrparams path = {};
  std::memcpy(&path.spp_address, &address, sizeof address);
  path.spp_flags = SPP_PMTUD_DISABLE | SPP_HB_DISABLE;
  path.spp_pathmtu = longest_packet - common_header;
  set(IPPROTO_SCTP, SCTP_PEER_ADDR_PARAMS, path);
}

void SctpAssociation::close_socket() {
  if (address_ == nullptr) return;
  const Turn turn(*this);
  if (socket_ != nullptr) usrsctp_close(std::exchange(socket_, nullptr));
  SctpLibrary::leave(std::exchange(address_, nullptr));
}

/// The library's timers need a steady tick while a message may have to be repeated, and until the peer's messages are
/// acknowledged. All else that can be lost may wait a little longer.
void SctpAssociation::expect_timers() {
  if (phase_ == Phase::over) return;
  const bool is_busy = phase_ == Phase::connecting || !flight_.is_empty() || now_ - last_traffic_ < milliseconds(50);
  const Instant next = now_ + (is_busy ? milliseconds(10) : milliseconds(1000));
  deadline_ = deadline_ ? std::min(*deadline_, next) : next;
}

void SctpAssociation::on_output(BytesView packet, bool is_own_turn) {
  if (is_own_turn) return queue(packet);
  strays_.push(packet);
  doorbell_->ring();
}

void SctpAssociation::queue(BytesView packet) {
  unsent_ -= std::min(unsent_, flight_.on_sent(now_, packet));
  packets_.push(packet);
}

void SctpAssociation::read() {
  buffer_.resize(DataChannel::longest_message);
  while (socket_ != nullptr) {
    const bool must_wait = lagging_ && !lagging_->has_caught_up() && !lagging_->close_wanted;
    if (must_wait && phase_ != Phase::over) return;
    lagging_.reset();

    sctp_rcvinfo info = {};
    int flags = 0;
    ssize_t size = 0;
    {
      const Turn turn(*this);
      if ((usrsctp_get_events(socket_) & SCTP_EVENT_READ) == 0) return;
      socklen_t info_size = sizeof info;
      unsigned info_type = 0;
      size = usrsctp_recvv(socket_, buffer_.data(), buffer_.size(), nullptr, nullptr, &info, &info_size, &info_type,
                           &flags);
    }
    if (size <= 0) return;
    last_traffic_ = now_;
    const BytesView bytes = BytesView(buffer_).first(static_cast<std::size_t>(size));
    const bool is_whole = (flags & MSG_EOR) != 0;
    if ((flags & MSG_NOTIFICATION) != 0) {
      handle_notification(bytes);
    } else if (is_whole && !is_oversized_) {
      handle_message(info.rcv_sid, ntohl(info.rcv_ppid), bytes);
    } else {
      is_oversized_ = !is_whole;
      Stream* stream = find(info.rcv_sid);
      if (stream != nullptr && !stream->channel->has_ended.get()) {
        stream->channel->end(true);
        reset(*stream);
      }
    }
  }
}

void SctpAssociation::handle_message(std::uint16_t number, std::uint32_t kind, BytesView bytes) {
  if (kind == control) return handle_announcement(number, bytes);
  const Stream* stream = find(number);
  if (stream == nullptr || stream->channel->has_ended.get()) return;
  if (kind == empty_text || kind == empty_binary) bytes = {};
  if (kind != text && kind != binary && !bytes.empty()) return;
  stream->channel->deliver({.bytes = Bytes(bytes.begin(), bytes.end()), .is_text = kind == text || kind == empty_text});
  if (stream->channel->is_overfull()) lagging_ = stream->channel;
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
    known->is_reset = true;
    forget_closed();
  }
  const auto channel = std::make_shared<Channel>(std::move(*settings), doorbell_);
  streams_.push_back(
      {.channel = channel, .number = number, .is_open = true, .owes_acknowledgement = true, .may_overtake = true});
  channel->deliver_opened();
  events_.emplace_back(ChannelArrived{DataChannel(channel)});
}

void SctpAssociation::handle_notification(BytesView notification) {
  const auto type = read_as<std::uint16_t>(notification);
  if (type == SCTP_STREAM_RESET_EVENT) return handle_reset(notification);
  if (type == SCTP_PARTIAL_DELIVERY_EVENT) is_oversized_ = false;
  if (type != SCTP_ASSOC_CHANGE) return;
  const auto change = read_as<sctp_assoc_change>(notification);
  switch (change.sac_state) {
    case SCTP_COMM_UP:
      if (phase_ != Phase::connecting) return;
      phase_ = Phase::connected;
      stream_limit_ = std::min(change.sac_outbound_streams, change.sac_inbound_streams);
      events_.emplace_back(SctpConnected{});
      for (Stream& stream : streams_) {
        if (!assign_number(stream)) stream.channel->end(true);
      }
      std::erase_if(streams_, [](const Stream& stream) { return !stream.number; });
      break;
    case SCTP_COMM_LOST:
    case SCTP_RESTART:
    case SCTP_SHUTDOWN_COMP:
    case SCTP_CANT_STR_ASSOC:
      end(false);
      events_.emplace_back(SctpClosed{});
      break;
    default:
      break;
  }
}

void SctpAssociation::handle_reset(BytesView notification) {
  const auto flags = read_as<sctp_stream_reset_event>(notification).strreset_flags;
  const BytesView list = notification.subspan(std::min(notification.size(), sizeof(sctp_stream_reset_event)));
  for (Stream& stream : streams_) {
    bool is_meant = list.empty();  // stands for all
    for (std::size_t i = 0; i + 1 < list.size(); i += 2) {
      is_meant |= read_as<std::uint16_t>(list.subspan(i, 2)) == stream.number;
    }
    if (!is_meant || !stream.is_open) continue;
    if ((flags & SCTP_STREAM_RESET_OUTGOING_SSN) != 0) stream.is_reset = true;
    if ((flags & SCTP_STREAM_RESET_INCOMING_SSN) != 0) {
      stream.is_reset_by_peer = true;
      if (!stream.channel->has_ended.get()) stream.channel->end(false);
      if (!stream.wants_reset) reset(stream);
    }
  }
  forget_closed();
}

/// Chooses what is sent next. Channels share the line by their priorities: each message moves its channel's turn on,
/// and the lowest turn is next. A channel that was silent is next at once, so a keystroke waits for one message at
/// most.
std::optional<SctpAssociation::Outgoing> SctpAssociation::next_message() {
  constexpr std::uint64_t message_cost = 64;
  constexpr std::uint64_t scale = 1024;
  Stream* next = nullptr;
  for (Stream& stream : streams_) {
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
  Outgoing outgoing{.stream = *next->number,
                    .is_unordered = !next->channel->settings.ordered && next->may_overtake,
                    .kind = message->is_text ? text : binary,
                    .bytes = std::move(message->bytes)};
  if (outgoing.bytes.empty()) {
    outgoing.kind = message->is_text ? empty_text : empty_binary;
    outgoing.bytes = {0};
  }
  return outgoing;
}

/// What the peer must hear of a channel itself. Also closes it once all is sent.
std::optional<SctpAssociation::Outgoing> SctpAssociation::next_notice(Stream& stream) {
  Channel& channel = *stream.channel;
  if (!stream.is_open) {
    stream.is_open = true;
    channel.deliver_opened();
    if (!channel.settings.negotiated)
      return Outgoing{*stream.number, false, control, write_announcement(channel.settings)};
    stream.may_overtake = true;
  }
  if (std::exchange(stream.owes_acknowledgement, false)) {
    return Outgoing{*stream.number, false, control, write_acknowledgement()};
  }
  if (channel.close_wanted && !stream.wants_reset && channel.outbox.is_empty()) reset(stream);
  return std::nullopt;
}

/// False when the library's buffer is full.
bool SctpAssociation::transmit(const Outgoing& message) {
  sctp_sendv_spa info = {};
  info.sendv_flags = SCTP_SEND_SNDINFO_VALID;
  info.sendv_sndinfo.snd_sid = message.stream;
  info.sendv_sndinfo.snd_flags = message.is_unordered ? SCTP_UNORDERED : 0;
  info.sendv_sndinfo.snd_ppid = htonl(message.kind);
  const Turn turn(*this);
  unsent_ += message.bytes.size();
  if (usrsctp_sendv(socket_, message.bytes.data(), message.bytes.size(), nullptr, 0, &info, sizeof info, SCTP_SENDV_SPA,
                    0) >= 0) {
    return true;
  }
  unsent_ -= message.bytes.size();
  return errno != EWOULDBLOCK;
}

/// Asks the library to end our side of a stream once everything on it has arrived.
void SctpAssociation::reset(Stream& stream) {
  stream.wants_reset = true;
  alignas(sctp_reset_streams) std::array<std::uint8_t, sizeof(sctp_reset_streams) + sizeof(std::uint16_t)> request = {};
  auto* const header = reinterpret_cast<sctp_reset_streams*>(request.data());
  header->srs_flags = SCTP_STREAM_RESET_OUTGOING;
  header->srs_number_streams = 1;
  const std::uint16_t number = *stream.number;
  std::memcpy(request.data() + sizeof(sctp_reset_streams), &number, sizeof number);
  const Turn turn(*this);
  usrsctp_setsockopt(socket_, IPPROTO_SCTP, SCTP_RESET_STREAMS, request.data(), request.size());
}

SctpAssociation::Stream* SctpAssociation::find(std::uint16_t number) {
  const auto found = std::ranges::find(streams_, number, &Stream::number);
  return found == streams_.end() ? nullptr : &*found;
}

/// The active side opens even streams, the other one odd ones. False when none is free.
bool SctpAssociation::assign_number(Stream& stream) {
  const auto& agreed = stream.channel->settings.negotiated;
  for (std::uint32_t number = agreed.value_or(role_ == DtlsRole::active ? 0 : 1); number < stream_limit_; number += 2) {
    if (find(static_cast<std::uint16_t>(number)) == nullptr) {
      stream.number = static_cast<std::uint16_t>(number);
      return true;
    }
    if (agreed) return false;
  }
  return false;
}

void SctpAssociation::forget_closed() {
  std::erase_if(streams_, [](const Stream& stream) { return stream.is_reset && stream.is_reset_by_peer; });
}

}  // namespace zelto::rtc
