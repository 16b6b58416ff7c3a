/*
 * Turns datagrams into RTP views, and headers with their payload back into datagrams. Parsing
 * checks the fixed header, the contributing sources, the bounds of the extension block and the
 * padding, and keeps views into the datagram, whose memory must outlive the result. Extensions are
 * walked anew on each lookup, so a broken element ends that walk without costing the packet.
 */
#include "rtc/rtp/packet.hpp"

#include <algorithm>

namespace zelto::rtc {
namespace {

constexpr std::size_t header_size = 12;
constexpr std::uint8_t version = 2 << 6;
constexpr std::uint8_t has_padding = 0x20;
constexpr std::uint8_t has_extensions = 0x10;
constexpr std::uint16_t short_form = 0xbede;
constexpr std::uint16_t long_form = 0x1000;  // the low four bits are free

struct Element {
  std::uint8_t id;
  BytesView value;
};

/// The next header extension; nothing at the end of the list or of its sound part.
std::optional<Element> take_element(ByteReader& in, bool is_short) {
  // A zero byte stands alone in both forms, without a size behind it, so skipping just this byte
  // keeps the walk in step.
  while (const auto first = in.u8()) {
    if (*first == 0) continue;  // padding
    std::uint8_t id = *first;
    std::size_t size = 0;
    if (is_short) {
      id = *first >> 4;
      // The low bits hold the size less one: 0x21 is number 2 with two bytes.
      size = (*first & 0x0f) + 1;
      if (id == 15) return std::nullopt;  // reserved: ends the list
    } else {
      const auto stated = in.u8();
      if (!stated) return std::nullopt;
      size = *stated;
    }
    const auto value = in.take(size);
    if (!value) return std::nullopt;
    return Element{id, *value};
  }
  return std::nullopt;
}

}  // namespace

std::optional<RtpView> RtpView::parse(BytesView datagram) {
  ByteReader in(datagram);
  const auto flags = in.u8();
  const auto type = in.u8();
  const auto sequence = in.u16();
  const auto timestamp = in.u32();
  const auto ssrc = in.u32();
  // No field is wider than the one after it, so a datagram too short for any of them is too short
  // for `ssrc` as well.
  if (!ssrc || (*flags & 0xc0) != version) return std::nullopt;
  if (!in.take(4 * (*flags & 0x0f))) return std::nullopt;  // contributing sources

  RtpView packet;
  packet.marker = (*type & 0x80) != 0;
  packet.payload_type = *type & 0x7f;
  packet.sequence = *sequence;
  packet.timestamp = *timestamp;
  packet.ssrc = *ssrc;
  if ((*flags & has_extensions) != 0) {
    const auto profile = in.u16();
    const auto words = in.u16();
    const auto block = words ? in.take(std::size_t{4} * *words) : std::nullopt;
    if (!block) return std::nullopt;
    packet.extension_profile_ = *profile;
    packet.extensions_ = *block;
  }
  packet.payload = in.rest();
  if ((*flags & has_padding) != 0) {
    // The last byte counts the padding including itself, so 0 cannot be right. Padding may fill
    // the whole payload and leave it empty.
    const std::size_t padding = packet.payload.empty() ? 0 : packet.payload.back();
    if (padding == 0 || padding > packet.payload.size()) return std::nullopt;
    packet.payload = packet.payload.first(packet.payload.size() - padding);
  }
  return packet;
}

BytesView RtpView::extension(std::uint8_t id) const {
  const bool is_short = extension_profile_ == short_form;
  // Without extensions the profile is 0, which matches neither form.
  if (id == 0 || (!is_short && (extension_profile_ & 0xfff0) != long_form)) return {};
  ByteReader in(extensions_);
  while (const auto element = take_element(in, is_short)) {
    if (element->id == id) return element->value;
  }
  return {};
}

Bytes extension_block(std::uint8_t id, BytesView value) {
  Bytes block;
  // 0 would read as padding and 15 would end the list; a size less one has to fit four bits.
  if (id < 1 || id > 14 || value.empty() || value.size() > 16) return block;
  // One byte for number and size, then rounded up: five bytes of value make (1 + 5 + 3) / 4 = 2
  // words, so the block takes 12 bytes with its own header.
  const std::size_t words = (1 + value.size() + 3) / 4;
  ByteWriter(block)
      .u16(short_form)
      .u16(static_cast<std::uint16_t>(words))
      .u8(static_cast<std::uint8_t>(id << 4 | (value.size() - 1)))
      .bytes(value);
  block.resize(4 + 4 * words);
  return block;
}

void write_rtp(const RtpHeader& header, BytesView extensions, BytesView payload, Bytes& datagram) {
  // Neither view may point into `datagram`, which is resized and overwritten here.
  datagram.resize(header_size + extensions.size() + payload.size());
  // `payload_type` must stay below 128, or its top bit would go out as the marker.
  const std::uint8_t fixed[header_size] = {
      static_cast<std::uint8_t>(version | (extensions.empty() ? 0 : has_extensions)),
      static_cast<std::uint8_t>((header.marker ? 0x80 : 0) | header.payload_type),
      static_cast<std::uint8_t>(header.sequence >> 8),
      static_cast<std::uint8_t>(header.sequence),
      static_cast<std::uint8_t>(header.timestamp >> 24),
      static_cast<std::uint8_t>(header.timestamp >> 16),
      static_cast<std::uint8_t>(header.timestamp >> 8),
      static_cast<std::uint8_t>(header.timestamp),
      static_cast<std::uint8_t>(header.ssrc >> 24),
      static_cast<std::uint8_t>(header.ssrc >> 16),
      static_cast<std::uint8_t>(header.ssrc >> 8),
      static_cast<std::uint8_t>(header.ssrc)};
  auto place = std::ranges::copy(fixed, datagram.begin()).out;
  place = std::ranges::copy(extensions, place).out;
  std::ranges::copy(payload, place);
}

}  // namespace zelto::rtc
