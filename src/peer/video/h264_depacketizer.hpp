#pragma once

#include <cstdint>
#include <optional>
#include <tl/expected.hpp>

#include "base/clock.hpp"
#include "base/secret.hpp"
#include "rtc/rtp/h264_depacketizer.hpp"
#include "rtc/rtp/packet.hpp"

namespace zelto::peer {

/// Whether pictures behind 00 00 00 01 hold one that can be decoded alone.
bool annexb_has_idr(BytesView access_unit);

/// Makes whole pictures of the packets of a video track. Whatever is damaged is left out, and after any loss nothing
/// comes before the next key frame.
class H264Depacketizer {
public:
  struct InvalidFrame {};
  using Result = tl::expected<std::optional<SecretBytes>, InvalidFrame>;

  /// Takes the packets in order and gives a picture with its last one. A malformed packet loses everything before it.
  Result push(Instant now, const rtc::RtpPacket& packet);

  bool needs_key_frame() const { return needs_key_frame_; }

private:
  Result reset();
  void begin_unit(Instant now, const rtc::RtpPacket& packet);
  void drop_unit();
  /// Whether the payload can follow the fragments before it.
  bool continues(BytesView payload);
  std::optional<SecretBytes> finish_unit();

  rtc::H264Depacketizer units_;
  std::optional<std::uint16_t> expected_;
  bool in_unit_ = false;
  bool drops_unit_ = false;  // up to its last packet
  bool needs_key_frame_ = true;
  std::uint32_t timestamp_ = 0;
  Instant begun_{};
  std::size_t payload_total_ = 0;
  std::optional<std::uint8_t> fragmented_;  // the first byte of the NAL unit whose fragments are arriving
};

}  // namespace zelto::peer
