/*
 * Sorts each payload by the type in its first byte and appends its units to one buffer, each
 * behind a start code. `finished_` marks where the whole units end; bytes behind it belong to a
 * fragmented unit that is still open. A whole unit moves the mark at once, a fragmented one with
 * its last fragment.
 */
#include "rtc/rtp/h264_depacketizer.hpp"

#include "rtc/rtp/h264_payload.hpp"

namespace zelto::rtc {
namespace {

constexpr std::uint8_t start_code[] = {0, 0, 0, 1};

}  // namespace

bool H264Depacketizer::push(BytesView payload) {
  if (payload.empty()) return false;
  const std::uint8_t type = h264::type_of(payload[0]);
  if (type == h264::fragment) return add_fragment(payload);
  bytes_.resize(finished_);  // a fragmented unit that never ended
  if (type == h264::aggregate) return add_aggregate(payload.subspan(1));
  return type >= 1 && type <= h264::last_unit_type && add_unit(payload);
}

SecretBytes H264Depacketizer::take() {
  const BytesView whole = finished();
  // The copy comes first, because `whole` looks into the buffer that `clear` empties.
  SecretBytes units(whole.begin(), whole.end());
  clear();
  return units;
}

void H264Depacketizer::clear() {
  wipe(bytes_);
  bytes_.clear();
  finished_ = 0;
}

bool H264Depacketizer::add_unit(BytesView unit) {
  if (!has_room(sizeof start_code + unit.size())) return false;
  ByteWriter(bytes_).bytes(start_code).bytes(unit);
  finished_ = bytes_.size();
  return true;
}

bool H264Depacketizer::add_aggregate(BytesView payload) {
  ByteReader in(payload);
  while (!in.at_end()) {
    const auto size = in.u16();
    const auto unit = size ? in.take(*size) : std::nullopt;
    // Units ahead of a bad one have been added by then and stay.
    if (!unit || unit->empty() || !add_unit(*unit)) return false;
  }
  return !payload.empty();
}

bool H264Depacketizer::add_fragment(BytesView payload) {
  if (payload.size() < 3) return false;
  const std::uint8_t flags = payload[1];
  if ((flags & h264::fragment_start) != 0) bytes_.resize(finished_);
  // No bytes behind `finished_` means that no unit is open, so only a starting fragment fits.
  const bool is_first = bytes_.size() == finished_;
  // The end of a unit whose start was lost.
  if (is_first != ((flags & h264::fragment_start) != 0)) return false;
  if (!has_room(sizeof start_code + payload.size())) return false;
  ByteWriter out(bytes_);
  // The unit's own first byte was split over two: 7c 85 gives 60 | 05 = 65.
  if (is_first) out.bytes(start_code).u8(h264::importance_of(payload[0]) | h264::type_of(flags));
  out.bytes(payload.subspan(2));
  if ((flags & h264::fragment_end) != 0) finished_ = bytes_.size();
  return true;
}

}  // namespace zelto::rtc
