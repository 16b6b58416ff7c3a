#pragma once

#include <cstddef>
#include <string>

#include "async/queue.hpp"
#include "rtc/rtp/codec.hpp"
#include "rtc/rtp/packet.hpp"

namespace zelto::rtc {

/// Video or sound that the peer sends. `packets` is a source to wait on: it gives a packet, or nothing once the track
/// has ended. Its queue is fed with `send_over_oldest`, so that a reader who comes late finds the newest packets.
struct RemoteTrack {
  /// How many packets wait while nobody reads.
  static constexpr std::size_t capacity = 2048;

  MediaKind kind = MediaKind::video;
  std::string mid;
  std::string stream_id;
  std::string track_id;
  async::QueueReceiver<RtpPacket> packets;
};

}  // namespace zelto::rtc
