/*
 * Runs one association with no thread of its own: on_packet and on_time bring in packets and time,
 * and the packets the library answers with come back through on_output into packets_. Whatever
 * enters the library does so within a Turn, which first moves the shared clock to now_, so now_ is
 * set before a Turn begins. The lock behind it is not recursive: a function must end its Turn
 * before it calls another that opens one. unsent_, leaving_ and under_way_ follow each message
 * from send until take_arrived reports it.
 */
#include "rtc/sctp/socket.hpp"

#include <arpa/inet.h>
#include <usrsctp.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <stdexcept>
#include <utility>

#include "rtc/sctp/chunks.hpp"
#include "rtc/sctp/data_channel.hpp"

namespace zelto::rtc {
namespace {

constexpr std::uint16_t most_streams = 256;

/// Bounds what is sent but not yet acknowledged: the speed times the round trip.
constexpr int library_buffer = 4 * 1024 * 1024;

/// More repetitions than there will ever be, so that everything arrives. But where the library sees any limit it lets
/// each acknowledgement restart its timer for lost packets, which else runs out in the middle of a transfer.
constexpr sctp_prinfo without_end{.pr_policy = SCTP_PR_SCTP_RTX, .pr_value = 0xffff'ffff};

template <class T>
T read_as(BytesView bytes) {
  // Zeroed first, so that fields beyond the end of a short notification read as 0.
  T value = {};
  std::memcpy(&value, bytes.data(), std::min(sizeof(T), bytes.size()));
  return value;
}

}  // namespace

/// A turn in the library that also takes over what it sent for us meanwhile.
class SctpSocket::Turn : SctpLibrary::Turn {
public:
  // The base holds the lock by the time the body runs, so no other thread can be adding to
  // strays_.
  explicit Turn(SctpSocket& socket) : SctpLibrary::Turn(socket, socket.now_) {
    while (const auto packet = socket.strays_.take()) socket.queue(*packet);
  }
};

SctpSocket::SctpSocket(Instant now, std::uint16_t own_port, std::uint16_t peer_port, std::function<void()> call)
    : call_(std::move(call)), now_(now) {
  try {
    open(own_port, peer_port);
  } catch (...) {
    // No destructor runs after a throw here, and without this the library would keep a pointer to
    // a dead object. The Turn of open has ended by now, so close can begin its own.
    close(now);
    throw;
  }
}

void SctpSocket::open(std::uint16_t own_port, std::uint16_t peer_port) {
  const Turn turn(*this);
  address_ = SctpLibrary::enter(*this);
  socket_ = usrsctp_socket(AF_CONN, SOCK_STREAM, IPPROTO_SCTP, nullptr, nullptr, 0, nullptr);
  if (socket_ == nullptr) throw std::runtime_error("cannot open an SCTP socket");
  const auto set = [&](int level, int option, const auto& value) {
    if (usrsctp_setsockopt(socket_, level, option, &value, sizeof value) != 0) {
      throw std::runtime_error("cannot set up an SCTP socket");
    }
  };
  // A call that waited would hold the lock, and nobody could bring in the packet it waits for.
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

  // Both ends bear the same address and differ only in the port. By this address the library names
  // us in on_output, and input names the association.
  sockaddr_conn address = {};
  address.sconn_family = AF_CONN;
  address.sconn_addr = address_;
  address.sconn_port = htons(own_port);
  if (usrsctp_bind(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) {
    throw std::runtime_error("cannot bind an SCTP socket");
  }
  address.sconn_port = htons(peer_port);
  // The handshake has only begun here; receive tells later how it ended.
  if (usrsctp_connect(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 && errno != EINPROGRESS) {
    throw std::runtime_error("cannot connect an SCTP socket");
  }
  // Set after connecting, since the peer's path does not exist before. With the search for a
  // packet size switched off, the size given here stays.
  sctp_paddrparams path = {};
  std::memcpy(&path.spp_address, &address, sizeof address);
  path.spp_flags = SPP_PMTUD_DISABLE | SPP_HB_DISABLE;
  path.spp_pathmtu = longest_packet - packet_header_size;
  set(IPPROTO_SCTP, SCTP_PEER_ADDR_PARAMS, path);
}

SctpSocket::~SctpSocket() {
  close(now_);
}

void SctpSocket::on_packet(Instant now, BytesView packet) {
  now_ = now;
  if (socket_ == nullptr) return;
  flight_.on_received(now, packet);
  input(early_resets_.admit(packet));
  if (const auto reset = early_resets_.take()) input(*reset);
  // Last, because it goes by what is in flight after this packet and the answers to it.
  choose_patience();
}

/// When nothing arrives for longer than usual, the library takes everything for lost that is under way, though the line
/// may only have paused. So it gets more time while later packets tell of a loss anyway.
void SctpSocket::choose_patience() {
  constexpr std::uint32_t transfer = 32;
  // Patience begins at 32 in flight but ends only at none. So 40 turns it on, a fall to 5 keeps
  // it, and 0 ends it, while a rise from 0 to 5 changes nothing.
  const bool is_transferring = flight_.in_flight() >= transfer || (is_patient_ && !flight_.is_empty());
  if (std::exchange(is_patient_, is_transferring) == is_transferring) return;
  const std::uint32_t least = is_transferring ? 1000 : 200;
  const sctp_rtoinfo times{.srto_initial = least, .srto_max = 2000, .srto_min = least};
  const Turn turn(*this);
  usrsctp_setsockopt(socket_, IPPROTO_SCTP, SCTP_RTOINFO, &times, sizeof times);
}

void SctpSocket::input(BytesView packet) {
  const Turn turn(*this);
  usrsctp_conninput(address_, packet.data(), packet.size(), 0);
}

void SctpSocket::on_time(Instant now) {
  now_ = now;
  if (socket_ == nullptr) return;
  {
    // The Turn alone does the work: it runs the timers and collects the strays. The block ends it
    // before input takes the lock again.
    const Turn turn(*this);
  }
  if (const auto reset = early_resets_.take()) input(*reset);
}

void SctpSocket::close(Instant now) {
  now_ = now;
  if (address_ == nullptr) return;
  const Turn turn(*this);
  // The abort is sent during this call and finds its way here by the address, so the address is
  // given up afterwards. The packet can still be taken once the socket is closed.
  if (socket_ != nullptr) usrsctp_close(std::exchange(socket_, nullptr));
  SctpLibrary::leave(std::exchange(address_, nullptr));
}

void SctpSocket::on_output(BytesView packet, bool is_own_turn) {
  if (is_own_turn) return queue(packet);
  // This may be another user's thread, and only strays_ is guarded by the lock. That lock is still
  // held during call_, which therefore must not enter the library.
  strays_.push(packet);
  call_();
}

void SctpSocket::queue(BytesView packet) {
  // With 3000 bytes unsent, packets carrying 1100, 1100 and 800 leave 1900, 800 and 0. The third
  // then completes the message, and its last chunk is the one to wait for.
  unsent_ -= std::min(unsent_, flight_.on_sent(now_, packet));
  early_resets_.on_sent(packet);
  packets_.push(packet);
  if (unsent_ > 0 || !leaving_) return;
  under_way_.push_back({*leaving_, flight_.last_sent()});
  leaving_.reset();
}

// Needs an open socket and has_room, as leaving_ remembers one message only.
bool SctpSocket::send(const Outgoing& message) {
  sctp_sendv_spa info = {};
  info.sendv_flags = SCTP_SEND_SNDINFO_VALID | SCTP_SEND_PRINFO_VALID;
  info.sendv_sndinfo.snd_sid = message.stream;
  info.sendv_sndinfo.snd_flags = message.is_unordered ? SCTP_UNORDERED : 0;
  info.sendv_sndinfo.snd_ppid = htonl(static_cast<std::uint32_t>(message.kind));
  info.sendv_prinfo = without_end;
  const Turn turn(*this);
  // Counted before the call, since the library may send packets from within it, and queue
  // subtracts their bytes at once.
  unsent_ += message.bytes.size();
  if (message.kind != MessageKind::control) leaving_ = message.stream;
  if (usrsctp_sendv(socket_, message.bytes.data(), message.bytes.size(), nullptr, 0, &info, sizeof info, SCTP_SENDV_SPA,
                    0) >= 0) {
    return true;
  }
  unsent_ -= message.bytes.size();
  leaving_.reset();
  // After any other error the message counts as dealt with, so the caller does not try it again.
  return errno != EWOULDBLOCK;
}

std::optional<std::uint16_t> SctpSocket::take_arrived() {
  // Messages are reported in the order they were sent; a later one waits for the first.
  if (under_way_.empty() || !flight_.has_arrived(under_way_.front().last_chunk)) return std::nullopt;
  const std::uint16_t stream = under_way_.front().stream;
  under_way_.pop_front();
  return stream;
}

bool SctpSocket::reset(std::uint16_t stream) {
  alignas(sctp_reset_streams) std::array<std::uint8_t, sizeof(sctp_reset_streams) + sizeof(std::uint16_t)> request = {};
  auto* const header = reinterpret_cast<sctp_reset_streams*>(request.data());
  header->srs_flags = SCTP_STREAM_RESET_OUTGOING;
  // A count of 0 would mean all streams.
  header->srs_number_streams = 1;
  std::memcpy(request.data() + sizeof(sctp_reset_streams), &stream, sizeof stream);
  const Turn turn(*this);
  // While another request is under way the library keeps this one for later.
  return usrsctp_setsockopt(socket_, IPPROTO_SCTP, SCTP_RESET_STREAMS, request.data(), request.size()) == 0 ||
         errno == EALREADY;
}

std::optional<SctpSocket::Event> SctpSocket::receive() {
  buffer_.resize(DataChannel::longest_message);
  // Goes round again after notifications that mean nothing to the caller.
  while (socket_ != nullptr) {
    sctp_rcvinfo info = {};
    int flags = 0;
    ssize_t size = 0;
    {
      const Turn turn(*this);
      if ((usrsctp_get_events(socket_) & SCTP_EVENT_READ) == 0) return std::nullopt;
      socklen_t info_size = sizeof info;
      unsigned info_type = 0;
      size = usrsctp_recvv(socket_, buffer_.data(), buffer_.size(), nullptr, nullptr, &info, &info_size, &info_type,
                           &flags);
    }
    if (size <= 0) return std::nullopt;
    const BytesView bytes = BytesView(buffer_).first(static_cast<std::size_t>(size));
    const bool is_whole = (flags & MSG_EOR) != 0;
    if ((flags & MSG_NOTIFICATION) != 0) {
      if (auto event = read_notification(bytes)) return event;
    } else if (is_whole && !is_oversized_) {
      return Incoming{info.rcv_sid, static_cast<MessageKind>(ntohl(info.rcv_ppid)), bytes};
    } else {
      // A message of two and a half times the buffer comes in three pieces, and each gives an
      // Oversized. The flag is true, true, then false at the last, which would otherwise pass for
      // a whole message.
      is_oversized_ = !is_whole;
      return Oversized{info.rcv_sid};
    }
  }
  return std::nullopt;
}

std::optional<SctpSocket::Event> SctpSocket::read_notification(BytesView notification) {
  switch (read_as<std::uint16_t>(notification)) {
    case SCTP_STREAM_RESET_EVENT: {
      const auto flags = read_as<sctp_stream_reset_event>(notification).strreset_flags;
      return Reset{.is_by_peer = (flags & SCTP_STREAM_RESET_INCOMING_SSN) != 0,
                   .numbers = notification.subspan(std::min(notification.size(), sizeof(sctp_stream_reset_event)))};
    }
    case SCTP_PARTIAL_DELIVERY_EVENT:
      // The rest of that message will not come. Left set, the flag would make the next whole
      // message count as oversized.
      is_oversized_ = false;
      return std::nullopt;
    case SCTP_ASSOC_CHANGE:
      break;
    default:
      return std::nullopt;
  }
  const auto change = read_as<sctp_assoc_change>(notification);
  switch (change.sac_state) {
    case SCTP_COMM_UP:
      // If we may send on 100 streams and receive on 256, only numbers below 100 work both ways.
      return Connected{std::min(change.sac_outbound_streams, change.sac_inbound_streams)};
    case SCTP_COMM_LOST:
    // A peer that began anew no longer knows our streams, so this too is an end. The socket stays
    // until close is called.
    case SCTP_RESTART:
    case SCTP_SHUTDOWN_COMP:
    case SCTP_CANT_STR_ASSOC:
      return Closed{};
    default:
      return std::nullopt;
  }
}

bool SctpSocket::Reset::concerns(std::uint16_t stream) const {
  if (numbers.empty()) return true;
  // Numbers take two bytes each; an odd byte at the end is ignored.
  for (std::size_t i = 0; i + 1 < numbers.size(); i += 2) {
    if (read_as<std::uint16_t>(numbers.subspan(i, 2)) == stream) return true;
  }
  return false;
}

}  // namespace zelto::rtc
