/*
 * Counts one stream's packets, estimates its jitter and turns both into report blocks. A report
 * compares the totals with those saved by the report before it, so each call starts a new interval
 * for the fraction lost.
 */
#include "rtc/rtp/reception.hpp"

#include <algorithm>
#include <cmath>

#include "rtc/rtp/media_time.hpp"

namespace zelto::rtc {

void Reception::on_packet(Instant now, const RtpHeader& header, std::uint32_t clock_rate) {
  const std::int64_t number = extender_.extend(header.sequence);
  if (first_ < 0) first_ = highest_ = number;
  // A late packet from before the first one widens the expected range.
  first_ = std::min(first_, number);
  highest_ = std::max(highest_, number);
  ++received_;

  const std::int64_t transit = in_ticks(now.time_since_epoch(), clock_rate) - header.timestamp;
  if (transit_) {
    // Timestamps start again at 0, so only the lower half of the difference means anything.
    const double change = std::abs(static_cast<double>(static_cast<std::int32_t>(transit - *transit_)));
    // Each change moves the estimate by a sixteenth: from 0, a change of 160 ticks gives 10.
    jitter_ += (change - jitter_) / 16;
  }
  transit_ = transit;
}

void Reception::on_sender_report(Instant now, const SenderInfo& info) {
  last_sender_report_ = short_ntp(info.ntp_time);
  last_sender_report_came_ = now;
}

ReportBlock Reception::report(Instant now, std::uint32_t ssrc) {
  const Count count{highest_ - first_ + 1, received_};
  const std::int64_t expected = count.expected - reported_.expected;
  const std::int64_t lost = expected - (count.received - reported_.received);
  reported_ = count;

  ReportBlock block;
  block.ssrc = ssrc;
  // 10 lost of 100 give 25. Losing all would give 256, which a byte cannot hold.
  if (expected > 0 && lost > 0)
    block.fraction_lost = static_cast<std::uint8_t>(std::min<std::int64_t>(255, lost * 256 / expected));
  block.lost =
      static_cast<std::int32_t>(std::clamp<std::int64_t>(count.expected - count.received, -0x800000, 0x7fffff));
  // Takes one round off: 0x10005 is reported as 5.
  block.highest_sequence = static_cast<std::uint32_t>(highest_ - 0x10000);
  block.jitter = static_cast<std::uint32_t>(jitter_);
  block.last_sender_report = last_sender_report_;
  if (last_sender_report_ != 0) block.delay_since = short_ntp(ntp_time(Instant(now - last_sender_report_came_)));
  return block;
}

}  // namespace zelto::rtc
