/*
 * Completes units from a track's packets, draining the reorder buffer before taking another packet
 * from the track. Each packet taken is counted for the reports before it is buffered. No value
 * means that nothing is ready yet, a value holding nothing that the track has ended.
 */
#include "peer/video/video_receiver.hpp"

#include <limits>

#include "base/error.hpp"

namespace zelto::peer {

std::optional<VideoReceiver::value_type> VideoReceiver::try_take() {
  const Instant now = SteadyClock::now();
  packets_.flush_if_stale(now);
  while (true) {
    if (auto unit = next_unit(now)) return unit;
    auto packet = track_.packets.try_take();
    if (!packet) return std::nullopt;
    if (!*packet) return value_type();
    reports_.on_packet(now, (**packet).sequence, (**packet).payload.size());
    packets_.push(now, std::move(**packet));
  }
}

std::optional<VideoUnit> VideoReceiver::next_unit(Instant now) {
  while (const auto packet = packets_.take()) {
    auto unit = units_.push(now, *packet);
    if (!unit || !*unit) continue;
    count_ticks(packet->timestamp);
    return VideoUnit{std::move(**unit), ticks_};
  }
  return std::nullopt;
}

/// Two pictures never have the same time.
void VideoReceiver::count_ticks(std::uint32_t timestamp) {
  // Unsigned subtraction survives the wrap at 32 bits: from 4,294,967,290 to 10 makes 16 ticks.
  if (timestamp_) ticks_ += timestamp == *timestamp_ ? 1 : timestamp - *timestamp_;
  timestamp_ = timestamp;
  // Keeps the multiplication in `timestamp_us` within 64 bits.
  require(ticks_ <= std::numeric_limits<std::uint64_t>::max() / 1'000'000, "Video timestamp exhausted");
}

}  // namespace zelto::peer
