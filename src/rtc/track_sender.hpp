#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "async/notifier.hpp"
#include "rtc/rtp/codec.hpp"
#include "rtc/rtp/packet.hpp"

namespace zelto::rtc {

struct OutgoingTrack;

/// Names a track of this side for the peer.
struct TrackNames {
  MediaKind kind = MediaKind::video;
  std::string stream_id;
  std::string track_id;
};

/// The end of a track that this side sends, for one writer at a time, on any thread. Copies share it.
class TrackSender {
public:
  explicit TrackSender(std::shared_ptr<OutgoingTrack> track) : track_(std::move(track)) {}

  /// What the peer takes, what it prefers first. Empty until both descriptions are set.
  std::vector<Codec> codecs() const;

  /// Queues one packet and tells the number under which it leaves. Its payload type, timestamp and marker are the
  /// writer's. Waits only while very many packets are queued, and whoever gives up waiting has sent nothing. Nothing
  /// comes back while there is no connection.
  async::Awaitable<std::optional<std::uint16_t>> send(RtpPacket packet);

  /// Notified when the peer cannot go on without a whole picture.
  async::Notifier& key_frame_wanted();

private:
  std::shared_ptr<OutgoingTrack> track_;
};

}  // namespace zelto::rtc
