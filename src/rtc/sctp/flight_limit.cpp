#include "rtc/sctp/flight_limit.hpp"

#include <algorithm>

#include "rtc/sctp/chunks.hpp"

namespace zelto::rtc {
namespace {

/// On the shortest paths answers are late because this computer or the other is busy, not because packets queue up.
std::uint32_t smallest_window(Duration quickest) {
  return quickest < std::chrono::microseconds(500) ? 128 : 16;
}
constexpr std::uint32_t largest_window = 4096;

/// The time that our own packets may stand in queues. Long paths waver more.
Duration most_delay(Duration quickest) {
  return std::min<Duration>(std::chrono::milliseconds(2) + quickest / 4, std::chrono::milliseconds(7));
}

/// The path may change, so what was measured long ago does not count.
constexpr Duration period = std::chrono::seconds(20);

}  // namespace

std::size_t FlightLimit::on_sent(Instant now, BytesView packet) {
  std::size_t size = 0;
  for_each_chunk(packet, [&](ChunkType type, BytesView contents, BytesView) {
    constexpr std::size_t data_header = 12;
    ByteReader reader(contents);
    const auto number = reader.u32();
    if (type != ChunkType::data || contents.size() < data_header) return;
    if (!last_sent_) acknowledged_ = *number - 1;
    if (last_sent_ && !is_after(*number, *last_sent_)) return;
    last_sent_ = number;
    size += contents.size() - data_header;
  });
  if (size > 0 && !watched_) {
    watched_ = last_sent_;
    watched_since_ = now;
    most_in_flight_ = 0;
  }
  most_in_flight_ = std::max(most_in_flight_, in_flight());
  return size;
}

void FlightLimit::on_received(Instant now, BytesView packet) {
  for_each_chunk(packet, [&](ChunkType type, BytesView contents, BytesView) {
    ByteReader reader(contents);
    const auto number = reader.u32();
    reader.u32();
    const auto gaps = reader.u16();
    reader.u16();
    if (type != ChunkType::acknowledgement || !gaps || !last_sent_) return;
    // Older than the last one, or of what was never sent.
    if (*last_sent_ - *number > *last_sent_ - acknowledged_) return;
    acknowledged_ = *number;
    selectively_acknowledged_ = 0;
    for (std::uint32_t i = 0; i < *gaps; ++i) {
      const auto first = reader.u16();
      const auto last = reader.u16();
      if (!last || *last < *first) break;
      selectively_acknowledged_ += *last - *first + 1U;
    }
    selectively_acknowledged_ = std::min(selectively_acknowledged_, *last_sent_ - acknowledged_);
    if (watched_ && !is_after(*watched_, acknowledged_)) {
      on_round_trip(now, now - watched_since_);
      watched_.reset();
    }
  });
}

void FlightLimit::on_round_trip(Instant now, Duration time) {
  if (now - period_start_ > period) {
    quickest_before_ = std::exchange(quickest_, std::nullopt);
    period_start_ = now;
  }
  quickest_ = std::min(quickest_.value_or(time), time);
  const Duration quickest = std::min(*quickest_, quickest_before_.value_or(*quickest_));
  if (time > quickest + most_delay(quickest)) {
    window_ = std::max(std::min(window_, most_in_flight_) / 4 * 3, smallest_window(quickest));
  } else if (most_in_flight_ >= window_) {
    window_ = std::min(window_ / 4 * 5, largest_window);
  }
}

}  // namespace zelto::rtc
