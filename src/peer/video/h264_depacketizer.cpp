/*
 * Puts the packets of a video track together into whole pictures and decides which of them a
 * decoder may see. push checks order and form first, then begins, continues or drops the current
 * picture, and its last packet leads to finish_unit. Lost packets cost the picture and hold back
 * everything up to the next key frame; a malformed one resets the whole state.
 */
#include "peer/video/h264_depacketizer.hpp"

#include <algorithm>

#include "media/h264_access_unit.hpp"
#include "rtc/rtp/h264_payload.hpp"
#include "rtc/rtp/serial.hpp"

namespace zelto::peer {
namespace {

namespace h264 = rtc::h264;

constexpr std::size_t largest_payload = 65'507;
// Exactly this many units pass; the next one makes the packet malformed.
constexpr std::size_t most_aggregated = 1024;
constexpr Duration longest_unit = std::chrono::seconds(2);
constexpr std::uint8_t reserved_fragment_bit = 0x20;

bool is_forbidden(std::uint8_t first_byte) {
  return (first_byte & 0x80) != 0;
}

bool is_unit_type(std::uint8_t type) {
  return type >= 1 && type <= h264::last_unit_type;
}

// Every unit has a 16-bit size before it. A size that reaches past the end fails, as does a unit
// of under two bytes.
bool is_sound_aggregate(BytesView payload) {
  ByteReader in(payload.subspan(1));
  for (std::size_t count = 0; !in.at_end(); ++count) {
    const auto size = in.u16();
    const auto unit = size ? in.take(*size) : std::nullopt;
    if (!unit || unit->size() < 2 || count == most_aggregated) return false;
    if (is_forbidden((*unit)[0]) || !is_unit_type(h264::type_of((*unit)[0]))) return false;
  }
  return payload.size() > 1;
}

// The last packet of a picture must also end its fragments, or the picture would be cut off within
// a unit.
bool is_sound_fragment(BytesView payload, bool is_last_packet) {
  if (payload.size() <= 2) return false;
  const std::uint8_t flags = payload[1];
  const bool starts = (flags & h264::fragment_start) != 0;
  const bool ends = (flags & h264::fragment_end) != 0;
  return !(starts && ends) && (flags & reserved_fragment_bit) == 0 && is_unit_type(h264::type_of(flags)) &&
         (ends || !is_last_packet);
}

bool is_sound(const rtc::RtpPacket& packet) {
  const BytesView payload = packet.payload;
  // The length comes first: the helpers read payload[0] and payload[1] without asking.
  if (payload.size() < 2 || payload.size() > largest_payload || is_forbidden(payload[0])) return false;
  const std::uint8_t type = h264::type_of(payload[0]);
  if (type == h264::aggregate) return is_sound_aggregate(payload);
  if (type == h264::fragment) return is_sound_fragment(payload, packet.marker);
  return is_unit_type(type);
}

bool is_fragment(BytesView payload) {
  return h264::type_of(payload[0]) == h264::fragment;
}

bool starts_fragments(BytesView payload) {
  return (payload[1] & h264::fragment_start) != 0;
}

}  // namespace

bool annexb_has_idr(BytesView access_unit) {
  constexpr std::uint8_t start_code[] = {0, 0, 0, 1};
  constexpr std::uint8_t idr = 5;
  while (true) {
    const auto found = std::ranges::search(access_unit, start_code);
    // True when nothing was found and also when the start code is the very end, so the byte read
    // below exists.
    if (found.end() == access_unit.end()) return false;
    if (h264::type_of(*found.end()) == idr) return true;
    access_unit = BytesView(found.end(), access_unit.end());
  }
}

H264Depacketizer::Result H264Depacketizer::push(Instant now, const rtc::RtpPacket& packet) {
  const BytesView payload = packet.payload;
  if (payload.empty() || payload.size() > largest_payload) return reset();
  const std::int16_t distance = rtc::serial_distance(expected_.value_or(packet.sequence), packet.sequence);
  // A late or repeated packet changes nothing: with 10 expected, 9 is skipped, while 12 is a gap.
  if (distance < 0) return std::nullopt;
  const bool has_gap = distance > 0;
  expected_ = static_cast<std::uint16_t>(packet.sequence + 1);
  if (!is_sound(packet)) return reset();

  if (!in_unit_ || packet.timestamp != timestamp_) {
    // Must run before begin_unit sets in_unit_: if it is still set, the picture before never got
    // its last packet.
    if (has_gap || in_unit_) needs_key_frame_ = true;
    begin_unit(now, packet);
  } else if (has_gap || now - begun_ > longest_unit) {
    drop_unit();
  }
  if (drops_unit_) {
    if (packet.marker) in_unit_ = false;
    return std::nullopt;
  }

  payload_total_ += payload.size();
  // The order matters: continues has to approve a fragment before units_ takes it in.
  if (payload_total_ > media::max_h264_unit_bytes || !continues(payload) || !units_.push(payload)) return reset();
  if (!packet.marker) return std::nullopt;
  return finish_unit();
}

H264Depacketizer::Result H264Depacketizer::reset() {
  *this = H264Depacketizer();
  return tl::unexpected(InvalidFrame{});
}

void H264Depacketizer::begin_unit(Instant now, const rtc::RtpPacket& packet) {
  units_.clear();
  in_unit_ = true;
  timestamp_ = packet.timestamp;
  begun_ = now;
  payload_total_ = 0;
  fragmented_.reset();
  // Without its first fragment the unit cannot be rebuilt, so the whole picture is skipped.
  drops_unit_ = is_fragment(packet.payload) && !starts_fragments(packet.payload);
}

void H264Depacketizer::drop_unit() {
  units_.clear();
  drops_unit_ = true;
  needs_key_frame_ = true;
  fragmented_.reset();
}

bool H264Depacketizer::continues(BytesView payload) {
  if (!is_fragment(payload)) return !fragmented_;
  // Rebuilds the unit's first byte from both headers: 0x7c and 0x85 give 0x65.
  const std::uint8_t header = h264::importance_of(payload[0]) | h264::type_of(payload[1]);
  // A start needs no open unit; any other fragment needs one with the same first byte.
  if (starts_fragments(payload) ? fragmented_.has_value() : fragmented_ != header) return false;
  fragmented_ = header;
  if ((payload[1] & h264::fragment_end) != 0) fragmented_.reset();
  return true;
}

std::optional<SecretBytes> H264Depacketizer::finish_unit() {
  in_unit_ = false;
  // Until a key frame comes, finished pictures are thrown away and the flag stays set.
  if (needs_key_frame_ && !annexb_has_idr(units_.finished())) {
    units_.clear();
    return std::nullopt;
  }
  needs_key_frame_ = false;
  return units_.take();
}

}  // namespace zelto::peer
