#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/bytes.hpp"

namespace zelto::rtc {

/// What both ends of a data channel know of it.
struct ChannelSettings {
  std::string label;
  bool ordered = true;
  /// Limits after which the sender gives up a message: milliseconds, or repetitions. They are told to the peer and
  /// readable at both ends, but whatever is sent here arrives.
  std::optional<std::uint32_t> max_packet_lifetime;
  std::optional<std::uint32_t> max_retransmits;
  std::string protocol;
  /// The stream number, when both programs agreed on the channel beforehand and it is not announced.
  std::optional<std::uint16_t> negotiated;
  /// The share of the line while others want it too, in proportion: 256 is usual, 1024 four times as much.
  std::uint16_t priority = 256;
};

/// The first message on a stream, which announces the channel to the peer.
Bytes write_announcement(const ChannelSettings& settings);
std::optional<ChannelSettings> read_announcement(BytesView message);

/// The answer to it.
Bytes write_acknowledgement();
bool is_acknowledgement(BytesView message);

}  // namespace zelto::rtc
