/*
 * Follows the numbers of data chunks to tell how many are under way, and measures round trips for
 * the window. on_sent() notes departure times and opens a round when none is running;
 * on_received() takes in acknowledgements, and on_answer() turns them into answer times and closes
 * the round. The numbers wrap around, so they are compared by their differences.
 */
#include "rtc/sctp/flight_limit.hpp"

#include <algorithm>

#include "rtc/sctp/chunks.hpp"

namespace zelto::rtc {

std::size_t FlightLimit::on_sent(Instant now, BytesView packet) {
  std::size_t size = 0;
  for_each_chunk(packet, [&](ChunkType type, BytesView contents, BytesView) {
    constexpr std::size_t data_header = 12;
    ByteReader reader(contents);
    const auto number = reader.u32();
    if (type != ChunkType::data || contents.size() < data_header) return;
    // If the first chunk is number 5, 4 counts as acknowledged and one chunk is in flight.
    if (!last_sent_) last_answer_ = acknowledged_ = *number - 1;
    // A chunk sent again is neither counted nor timed anew.
    if (last_sent_ && !is_after(*number, *last_sent_)) return;
    last_sent_ = number;
    size += contents.size() - data_header;
  });
  if (size == 0) return 0;
  if (!departures_.empty() && departures_.back().time == now) {
    departures_.back().last = *last_sent_;
  } else {
    departures_.push_back({*last_sent_, now});
  }
  if (!round_) round_ = Round{.end = *last_sent_, .start = now, .arrived_before = arrived()};
  round_->most_in_flight = std::max(round_->most_in_flight, in_flight());
  return size;
}

bool FlightLimit::has_arrived(std::uint32_t number) const {
  return !is_after(number, acknowledged_);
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
    // With 10 sent and 7 acknowledged, 6 lies 4 back and 11 wraps to 4294967295. Both exceed 3, so
    // 7 to 10 get this far.
    acknowledged_ = *number;
    selectively_acknowledged_ = 0;
    std::uint32_t newest = acknowledged_;
    // Ranges count from the acknowledged number: 2 to 4 after 7 means that 9, 10 and 11 have
    // arrived.
    for (std::uint32_t i = 0; i < *gaps; ++i) {
      const auto first = reader.u16();
      const auto last = reader.u16();
      if (!last || *last < *first) break;
      selectively_acknowledged_ += *last - *first + 1U;
      newest = acknowledged_ + *last;
    }
    // Ranges may overlap or reach too far; without this bound in_flight() would wrap to a huge
    // number.
    selectively_acknowledged_ = std::min(selectively_acknowledged_, *last_sent_ - acknowledged_);
    on_answer(now, newest);
  });
}

/// The newest packet that has arrived tells how long the way takes now. Others may only have waited for a lost one.
void FlightLimit::on_answer(Instant now, std::uint32_t newest) {
  // The last departure ends at last_sent_, so a newest number within it always finds its
  // departure, and the deque does not run empty below.
  if (!is_after(newest, last_answer_) || is_after(newest, *last_sent_)) return;
  last_answer_ = newest;
  while (is_after(newest, departures_.front().last)) departures_.pop_front();
  const Duration time = now - departures_.front().time;
  if (!round_) return;
  round_->quickest = std::min(round_->quickest.value_or(time), time);
  // A shorter time would only tell in what bursts the computers work.
  constexpr Duration shortest = std::chrono::milliseconds(1);
  const std::chrono::duration<double> duration = now - round_->start;
  // A gap before the round's last chunk keeps it open, and one shorter than a millisecond goes on
  // until a later answer.
  if (is_after(round_->end, acknowledged_) || duration < shortest) return;
  window_.on_round_trip(now, {.quickest = *round_->quickest,
                              .rate = (arrived() - round_->arrived_before) / duration.count(),
                              .in_flight = round_->most_in_flight});
  round_.reset();
}

}  // namespace zelto::rtc
