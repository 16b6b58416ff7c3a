#include "rtc/rtp/outgoing_stream.hpp"

#include <algorithm>
#include <utility>

#include "base/crypto.hpp"
#include "rtc/rtp/media_time.hpp"

namespace zelto::rtc {
namespace {

/// Packets stay at least until they are taken to be sent.
constexpr std::size_t min_kept_packets = 64;

/// Room for the header, its extensions and the trailer, so that a packet's memory never has to grow.
constexpr std::size_t overhead = 64;

/// Whatever round trip the peer's reports make believe, a repetition has this time to arrive.
constexpr Duration least_round_trip = std::chrono::milliseconds(10);

/// Repetitions may take half as many bytes as new packets did. The first packets can be repaired, too, and after long
/// undisturbed sending no more than one bad moment.
constexpr std::size_t first_allowance = 2'000;
constexpr std::size_t most_allowance = 256'000;

/// Random, and far from the end, where receivers could miss that the numbers start again.
std::uint16_t first_sequence() {
  return ByteReader(random_array<2>()).u16().value() & 0x7fff;
}

}  // namespace

OutgoingStream::OutgoingStream(Settings settings)
    : settings_(std::move(settings)),
      packets_(std::max(settings_.nack_buffer, min_kept_packets)),
      next_(first_sequence()),
      allowance_(first_allowance) {}

std::optional<std::uint16_t> OutgoingStream::seal(Instant now, const RtpPacket& packet, PacketProtection& protection) {
  RtpHeader header = packet;
  header.ssrc = settings_.ssrc;
  header.sequence = next_++;  // spent even when the packet cannot leave: no other may be sealed under it
  auto& [datagram, repeated] = packets_[next_place_];
  next_place_ = (next_place_ + 1) % packets_.size();
  repeated.reset();
  datagram.reserve(packet.payload.size() + overhead);
  write_rtp(header, settings_.extensions, packet.payload, datagram);
  const std::size_t size = datagram.size();
  datagram.resize(size + PacketProtection::trailer_room);
  datagram.resize(protection.protect_rtp(datagram, size).value_or(0));
  if (datagram.empty()) return std::nullopt;

  allowance_ = std::min(allowance_ + datagram.size() / 2, most_allowance);
  if (packet.is_new_start) first_wanted_ = header.sequence;
  if (first_wanted_ && age(*first_wanted_) >= packets_.size()) first_wanted_.reset();
  ++sent_.packets;
  sent_.payload_bytes += static_cast<std::uint32_t>(packet.payload.size());
  sent_.rtp_time = packet.timestamp;
  last_sent_ = now;
  return header.sequence;
}

std::optional<std::size_t> OutgoingStream::find(std::uint16_t sequence) const {
  const std::size_t back = age(sequence) + std::size_t{1};
  if (back > packets_.size()) return std::nullopt;
  const std::size_t place = (next_place_ + packets_.size() - back) % packets_.size();
  return packets_[place].datagram.empty() ? std::nullopt : std::optional(place);
}

BytesView OutgoingStream::sealed(std::uint16_t sequence) const {
  const auto place = find(sequence);
  return place ? BytesView(packets_[*place].datagram) : BytesView();
}

std::vector<std::uint16_t> OutgoingStream::repetitions(Instant now, std::vector<std::uint16_t> wanted) {
  std::erase_if(wanted, [&](std::uint16_t sequence) {
    const auto place = find(sequence);
    if (!place || age(sequence) >= settings_.nack_buffer) return true;
    if (first_wanted_ && age(sequence) > age(*first_wanted_)) return true;
    auto& [datagram, repeated] = packets_[*place];
    // Asked for again before the last repetition can have arrived.
    if (repeated && now - *repeated < std::max(round_trip_, least_round_trip)) return true;
    if (datagram.size() > allowance_) return true;
    allowance_ -= datagram.size();
    repeated = now;
    return false;
  });
  return wanted;
}

std::optional<SenderInfo> OutgoingStream::report(Instant now) const {
  if (sent_.packets == 0) return std::nullopt;
  SenderInfo info = sent_;
  info.ntp_time = ntp_time(now);
  info.rtp_time += static_cast<std::uint32_t>(in_ticks(now - last_sent_, settings_.clock_rate));
  return info;
}

void OutgoingStream::on_report(Instant now, const ReportBlock& block) {
  if (block.last_sender_report == 0) return;
  const std::uint32_t way = short_ntp(ntp_time(now)) - block.last_sender_report - block.delay_since;
  if (way < 0x80000000) round_trip_ = std::chrono::microseconds(std::uint64_t{way} * 1'000'000 / 65'536);
}

bool OutgoingStream::is_new_request(const FullPictureRequest& request) {
  return std::exchange(last_request_, request.command) != request.command;
}

}  // namespace zelto::rtc
