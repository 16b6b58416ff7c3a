#pragma once

#include <cstdint>
#include <optional>

#include "base/secret.hpp"
#include "peer/video/h264_depacketizer.hpp"
#include "peer/video/rtp_reorder_buffer.hpp"
#include "rtc/rtp/remote_track.hpp"
#include "wire/video_report.hpp"

namespace zelto::peer {

/// One encoded picture of the host.
struct VideoUnit {
  SecretBytes annexb;
  std::uint64_t ticks = 0;  // since the first one, 90,000 in a second

  std::uint64_t timestamp_us() const { return ticks * 1'000'000 / 90'000; }
};

/// Takes a video track's packets, puts them in order and makes whole units of them. As a source it gives the next unit;
/// or nothing, once the track has ended. Throws an `EngineError` when the peer's clock has run beyond all bounds.
class VideoReceiver {
public:
  using value_type = std::optional<VideoUnit>;

  VideoReceiver(Instant now, rtc::RemoteTrack track) : track_(std::move(track)), reports_(now) {}

  std::optional<value_type> try_take();
  async::WatchList* watchers() { return track_.packets.watchers(); }
  std::optional<Instant> deadline() const { return packets_.deadline(); }

  /// Without a key frame nothing more will come. Also true after damage that a new one repairs.
  bool needs_key_frame() const { return units_.needs_key_frame(); }

  /// What the host is to know of the packets.
  wire::VideoReportState& reports() { return reports_; }
  const wire::VideoReportState& reports() const { return reports_; }

private:
  std::optional<VideoUnit> next_unit(Instant now);
  void count_ticks(std::uint32_t timestamp);

  rtc::RemoteTrack track_;
  RtpReorderBuffer packets_{std::chrono::milliseconds(450)};
  H264Depacketizer units_;
  wire::VideoReportState reports_;
  std::optional<std::uint32_t> timestamp_;
  std::uint64_t ticks_ = 0;
};

}  // namespace zelto::peer
