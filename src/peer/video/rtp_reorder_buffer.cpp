#include "peer/video/rtp_reorder_buffer.hpp"

#include <utility>

#include "rtc/rtp/serial.hpp"

namespace zelto::peer {

void RtpReorderBuffer::push(Instant now, rtc::RtpPacket packet) {
  const std::int16_t distance = rtc::serial_distance(expected_.value_or(packet.sequence), packet.sequence);
  if (distance < 0) return;  // late, or a second time
  if (distance == 0) {
    if (!held_.empty()) ++repair_count_;
    release(expected_place_, std::move(packet));
    while (!held_.empty() && held_.begin()->first == expected_place_) release_first_held();
    waiting_since_ = now;
    return;
  }
  if (held_.empty()) waiting_since_ = now;
  held_.insert_or_assign(expected_place_ + distance, std::move(packet));
  if (held_.size() > most_held) flush();
}

void RtpReorderBuffer::flush_if_stale(Instant now) {
  if (!held_.empty() && now - waiting_since_ >= longest_wait_) flush();
}

std::optional<rtc::RtpPacket> RtpReorderBuffer::take() {
  if (in_order_.empty()) return std::nullopt;
  rtc::RtpPacket next = std::move(in_order_.front());
  in_order_.pop_front();
  return next;
}

void RtpReorderBuffer::flush() {
  ++flush_count_;
  while (!held_.empty()) release_first_held();
}

void RtpReorderBuffer::release_first_held() {
  auto first = held_.extract(held_.begin());
  release(first.key(), std::move(first.mapped()));
}

void RtpReorderBuffer::release(std::int64_t place, rtc::RtpPacket packet) {
  expected_place_ = place + 1;
  expected_ = static_cast<std::uint16_t>(packet.sequence + 1);
  in_order_.push_back(std::move(packet));
}

}  // namespace zelto::peer
