#pragma once

#include <cstdint>
#include <optional>

#include "base/bytes.hpp"

namespace zelto::rtc {

struct RtpHeader {
  bool marker = false;
  std::uint8_t payload_type = 0;
  std::uint16_t sequence = 0;
  std::uint32_t timestamp = 0;
  std::uint32_t ssrc = 0;
};

/// A packet on its way between a track and the connection. On the way out, the connection sets the number and the SSRC.
struct RtpPacket : RtpHeader {
  Bytes payload;
  bool is_new_start = false;  // on the way out: nobody needs what was lost before it
};

/// A packet as it lies in a datagram.
struct RtpView : RtpHeader {
  BytesView payload;  // without padding

  static std::optional<RtpView> parse(BytesView datagram);

  /// The header extension that the descriptions gave this number; empty when the packet has none.
  BytesView extension(std::uint8_t id) const;

private:
  std::uint16_t extension_profile_ = 0;
  BytesView extensions_;
};

/// Whether a datagram on the shared port is RTCP, given that it is either RTP or RTCP.
constexpr bool is_rtcp(BytesView datagram) {
  return datagram.size() >= 2 && datagram[1] >= 192 && datagram[1] <= 223;
}

/// One header extension in the short form, padded to whole words: what `write_rtp` puts behind the header.
/// Empty when the form has no room for the number or the value.
Bytes extension_block(std::uint8_t id, BytesView value);

/// Replaces what `datagram` held with the packet; `extensions` is empty or a block from above.
void write_rtp(const RtpHeader& header, BytesView extensions, BytesView payload, Bytes& datagram);

}  // namespace zelto::rtc
