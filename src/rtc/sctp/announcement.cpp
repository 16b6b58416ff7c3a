/*
 * Turns channel settings into the message that announces a data channel and back, and makes and
 * recognises the one-byte answer to it. An announcement is a fixed header of twelve bytes followed
 * by label and protocol, whose sizes the header holds. Reading yields nothing unless the whole
 * message is well formed. The `negotiated` number is not carried.
 */
#include "rtc/sctp/announcement.hpp"

#include <stdexcept>

#include "base/text.hpp"

namespace zelto::rtc {
namespace {

constexpr std::uint8_t acknowledgement = 0x02;
constexpr std::uint8_t announcement = 0x03;

constexpr std::uint8_t reliable = 0x00;
constexpr std::uint8_t limited_retransmits = 0x01;
constexpr std::uint8_t limited_lifetime = 0x02;
constexpr std::uint8_t unordered = 0x80;

constexpr std::size_t longest_text = 0xffff;

}  // namespace

Bytes write_announcement(const ChannelSettings& settings) {
  // Both sizes go out as 16 bits, so the casts below would cut 65536 to 0.
  if (settings.label.size() > longest_text || settings.protocol.size() > longest_text) {
    throw std::length_error("the label or protocol of a data channel is too long");
  }
  std::uint8_t type = reliable;
  if (settings.max_retransmits) type = limited_retransmits;
  // A lifetime wins when both limits are set, and `limit` below follows the same order, so type
  // and value agree.
  if (settings.max_packet_lifetime) type = limited_lifetime;
  const std::uint32_t limit = settings.max_packet_lifetime.value_or(settings.max_retransmits.value_or(0));
  Bytes message;
  ByteWriter(message)
      .u8(announcement)
      .u8(type | (settings.ordered ? 0 : unordered))
      .u16(settings.priority)
      .u32(limit)
      .u16(static_cast<std::uint16_t>(settings.label.size()))
      .u16(static_cast<std::uint16_t>(settings.protocol.size()))
      .text(settings.label)
      .text(settings.protocol);
  return message;
}

std::optional<ChannelSettings> read_announcement(BytesView message) {
  ByteReader reader(message);
  const auto kind = reader.u8();
  const auto type = reader.u8();
  const auto priority = reader.u16();
  const auto limit = reader.u32();
  const auto label_size = reader.u16();
  const auto protocol_size = reader.u16();
  // Having the last size means that the fields before it were read too, so they can be
  // dereferenced below.
  if (kind != announcement || !protocol_size) return std::nullopt;
  const auto label = reader.take(*label_size);
  const auto protocol = reader.take(*protocol_size);
  if (!label || !protocol || !reader.at_end()) return std::nullopt;
  if (!is_valid_utf8(as_text(*label)) || !is_valid_utf8(as_text(*protocol))) return std::nullopt;

  ChannelSettings settings;
  settings.label = as_text(*label);
  settings.protocol = as_text(*protocol);
  settings.ordered = (*type & unordered) == 0;
  settings.priority = *priority;
  // With the order bit masked out, 0x81 is handled as 0x01, limited retransmits.
  switch (*type & ~unordered) {
    case reliable:
      break;
    case limited_retransmits:
      settings.max_retransmits = limit;
      break;
    case limited_lifetime:
      settings.max_packet_lifetime = limit;
      break;
    default:
      return std::nullopt;
  }
  return settings;
}

Bytes write_acknowledgement() {
  return {acknowledgement};
}

bool is_acknowledgement(BytesView message) {
  return message.size() == 1 && message[0] == acknowledgement;
}

}  // namespace zelto::rtc
