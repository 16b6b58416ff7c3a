#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "rtc/rtp/codec.hpp"

namespace zelto::rtc {

/// One stream that a side announces to send.
struct AnnouncedStream {
  std::uint32_t ssrc = 0;
  std::optional<std::uint32_t> repaired_ssrc;  // set: carries repaired packets of that stream

  friend bool operator==(const AnnouncedStream&, const AnnouncedStream&) = default;
};

/// What both descriptions settled for one line of video or sound.
struct RtpSection {
  MediaKind kind = MediaKind::video;
  std::string mid;
  std::uint8_t mid_extension = 0;                 // 0: not agreed
  std::uint8_t transport_sequence_extension = 0;  // 0: not agreed

  bool receives = false;
  std::vector<Codec> receive_codecs;  // under the numbers that the peer uses

  std::vector<AnnouncedStream> announced_streams;
  std::string stream_id;  // how the peer names what it sends
  std::string track_id;

  std::optional<std::uint32_t> send_ssrc;  // of this side's own stream
  std::vector<Codec> send_codecs;          // in the order that the peer prefers
};

}  // namespace zelto::rtc
