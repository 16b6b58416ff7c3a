#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <optional>

#include "base/clock.hpp"
#include "rtc/rtp/packet.hpp"

namespace zelto::peer {

/// Puts the packets of an H.264 track back in order. It waits for a missing one, but not for ever, and no longer than
/// until a whole key frame has come: nobody needs what was lost before.
class RtpReorderBuffer {
public:
  static constexpr std::size_t most_held = 1024;

  explicit RtpReorderBuffer(Duration longest_wait) : longest_wait_(longest_wait) {}

  void push(Instant now, rtc::RtpPacket packet);
  /// Gives up on missing packets that are overdue.
  void flush_if_stale(Instant now);
  /// When that will be; nothing while no packet is missing.
  std::optional<Instant> deadline() const {
    return held_.empty() ? std::nullopt : std::optional(waiting_since_ + longest_wait_);
  }

  /// The next packet in order.
  std::optional<rtc::RtpPacket> take();

  /// How often it went on without missing packets, and how often a missing one came in time.
  std::uint32_t flush_count() const { return flush_count_; }
  std::uint32_t repair_count() const { return repair_count_; }

private:
  std::optional<std::int64_t> whole_keyframe_with(std::int64_t place) const;
  void release(std::int64_t place, rtc::RtpPacket packet);
  void release_first_held();
  void flush();

  const Duration longest_wait_;
  std::optional<std::uint16_t> expected_;
  std::int64_t expected_place_ = 0;  // counted without end, unlike the numbers of packets
  std::map<std::int64_t, rtc::RtpPacket> held_;
  std::deque<rtc::RtpPacket> in_order_;
  Instant waiting_since_{};
  std::uint32_t flush_count_ = 0;
  std::uint32_t repair_count_ = 0;
};

}  // namespace zelto::peer
