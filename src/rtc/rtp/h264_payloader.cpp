/*
 * Splits a picture at its start codes and packs the NAL units into payloads of at most
 * `max_payload` bytes. Small neighbours wait in a group that becomes one aggregate, a unit alone
 * in its group goes out as it is, and a larger one is cut into fragments. The group is flushed
 * before anything that doesn't fit, which keeps the units in order. It holds views, so the picture
 * has to outlive the packing.
 */
#include "rtc/rtp/h264_payloader.hpp"

#include <algorithm>
#include <cstring>
#include <optional>

#include "base/crypto.hpp"
#include "rtc/rtp/h264_payload.hpp"
#include "rtc/rtp/media_time.hpp"

namespace zelto::rtc {
namespace {

/// Where the next 00 00 01 begins, or the end.
std::size_t find_start_code(BytesView bytes, std::size_t from) {
  // Looks for the 01 and checks the two bytes before it, since ones are quicker to search for than
  // zeros. In 00 00 00 01 the result is 1, not 0: the extra zero counts as part of what came
  // before.
  for (std::size_t at = from + 2; at < bytes.size(); ++at) {
    const void* const one = std::memchr(bytes.data() + at, 1, bytes.size() - at);
    if (one == nullptr) break;
    at = static_cast<std::size_t>(static_cast<const std::uint8_t*>(one) - bytes.data());
    if (bytes[at - 1] == 0 && bytes[at - 2] == 0) return at - 2;
  }
  return bytes.size();
}

/// Takes NAL units off an access unit, without the zeros that may follow them.
class NalUnits {
public:
  explicit NalUnits(BytesView access_unit) : bytes_(access_unit), next_(find_start_code(bytes_, 0)) {}

  std::optional<BytesView> take() {
    if (next_ == bytes_.size()) return std::nullopt;
    const std::size_t begin = next_ + 3;
    next_ = find_start_code(bytes_, begin);
    // This also removes the first zero of a four-byte start code. An empty unit may remain, which
    // `can_travel` turns away.
    std::size_t end = next_;
    while (end > begin && bytes_[end - 1] == 0) --end;
    return bytes_.subspan(begin, end - begin);
  }

private:
  BytesView bytes_;
  std::size_t next_;
};

/// One byte is only the end mark of a sequence, which receivers do without. The types of packets have no meaning in a
/// picture, and would be taken for such.
bool can_travel(BytesView unit) {
  return unit.size() >= 2 && h264::type_of(unit[0]) >= 1 && h264::type_of(unit[0]) <= h264::last_unit_type;
}

/// Collects the packets of one picture. Small units that follow each other share one.
class Packets {
public:
  Packets(RtpHeader header, std::size_t expected_bytes) : header_(header) {
    packets_.reserve(expected_bytes / H264Payloader::max_payload + 4);
  }

  void add(BytesView unit) {
    // Two bytes of length go before each unit in an aggregate. A first unit of 1197 bytes makes 1
    // + 2 + 1197 = 1200 and could still share; one of 1198 to 1200 bytes ends up alone and travels
    // without these extras.
    const std::size_t shared_size = group_size_ + 2 + unit.size();
    if (shared_size > H264Payloader::max_payload) flush();
    if (unit.size() > H264Payloader::max_payload) {
      add_fragments(unit);
    } else {
      group_.push_back(unit);
      group_size_ += 2 + unit.size();
    }
  }

  std::vector<RtpPacket> finish() {
    flush();
    // The marker tells receivers that the picture ends here.
    if (!packets_.empty()) packets_.back().marker = true;
    return std::move(packets_);
  }

private:
  Bytes& add_packet(std::size_t size) {
    Bytes& payload = packets_.emplace_back(RtpPacket{header_, {}}).payload;
    payload.reserve(size);
    return payload;
  }

  void flush() {
    if (group_.size() == 1) append(add_packet(group_[0].size()), group_[0]);
    if (group_.size() > 1) {
      ByteWriter payload(add_packet(group_size_));
      std::uint8_t importance = 0;
      // The aggregate takes the highest importance among its units: 67 and 41 give 60 | 18 = 78.
      for (const BytesView unit : group_) importance = std::max(importance, h264::importance_of(unit[0]));
      payload.u8(importance | h264::aggregate);
      for (const BytesView unit : group_) payload.u16(static_cast<std::uint16_t>(unit.size())).bytes(unit);
    }
    group_.clear();
    // The one byte is the aggregate's own header.
    group_size_ = 1;
  }

  void add_fragments(BytesView unit) {
    // Two header bytes replace the unit's first byte. A unit of 1201 bytes leaves 1200 to send, as
    // parts of 1198 and 2.
    constexpr std::size_t max_part = H264Payloader::max_payload - 2;
    const std::uint8_t indicator = h264::importance_of(unit[0]) | h264::fragment;
    std::uint8_t flags = h264::fragment_start;
    for (BytesView rest = unit.subspan(1); !rest.empty(); flags = 0) {
      const BytesView part = rest.first(std::min(rest.size(), max_part));
      rest = rest.subspan(part.size());
      // This never overwrites the start flag, because units that come here are too long for a
      // single part.
      if (rest.empty()) flags = h264::fragment_end;
      ByteWriter(add_packet(2 + part.size())).u8(indicator).u8(flags | h264::type_of(unit[0])).bytes(part);
    }
  }

  const RtpHeader header_;
  std::vector<RtpPacket> packets_;
  std::vector<BytesView> group_;
  std::size_t group_size_ = 1;  // as one packet
};

}  // namespace

H264Payloader::H264Payloader() : H264Payloader(ByteReader(random_array<4>()).u32().value()) {}

std::vector<RtpPacket> H264Payloader::packetize(BytesView access_unit, std::uint8_t payload_type, Duration duration) {
  RtpHeader header;
  header.payload_type = payload_type;
  // The sum wraps at 32 bits, as RTP timestamps do. The packets of one picture all share this
  // header, and so its time.
  header.timestamp = first_timestamp_ + static_cast<std::uint32_t>(in_ticks(elapsed_, clock_rate));
  advance(duration);
  Packets packets(header, access_unit.size());
  NalUnits units(access_unit);
  while (const auto unit = units.take()) {
    if (can_travel(*unit)) packets.add(*unit);
  }
  return packets.finish();
}

}  // namespace zelto::rtc
