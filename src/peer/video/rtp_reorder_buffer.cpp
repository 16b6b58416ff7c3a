/*
 * Turns packets that come in any order into a queue in order. A packet with the expected number
 * goes straight to that queue, while a later one is held in a map until the gap before it closes,
 * a whole key frame makes the gap pointless, too many are held, or flush_if_stale finds the wait
 * too long. One push can release many packets, so one take after it may not empty the queue.
 */
#include "peer/video/rtp_reorder_buffer.hpp"

#include <utility>

#include "rtc/rtp/h264_payload.hpp"
#include "rtc/rtp/serial.hpp"

namespace zelto::peer {
namespace {

namespace h264 = rtc::h264;

/// Key frames begin with the parameters of what follows, alone in their packet or with other small units.
bool begins_keyframe(BytesView payload) {
  constexpr std::uint8_t sequence_parameters = 7;
  // An aggregate puts its own header byte and two bytes of size before its first unit, whose
  // header is therefore byte 3.
  const std::size_t first_unit = !payload.empty() && h264::type_of(payload[0]) == h264::aggregate ? 3 : 0;
  return payload.size() > first_unit && h264::type_of(payload[first_unit]) == sequence_parameters;
}

}  // namespace

void RtpReorderBuffer::push(Instant now, rtc::RtpPacket packet) {
  const std::int16_t distance = rtc::serial_distance(expected_.value_or(packet.sequence), packet.sequence);
  if (distance < 0) return;  // late, or a second time
  if (distance == 0) {
    if (!held_.empty()) ++repair_count_;
    release(expected_place_, std::move(packet));
  } else {
    if (held_.empty()) waiting_since_ = now;
    // Numbers wrap, places do not: with 65534 expected at place 100, number 1 gets place 103 and
    // sorts behind 65535 at 101.
    const std::int64_t place = expected_place_ + distance;
    held_.insert_or_assign(place, std::move(packet));
    const auto keyframe = whole_keyframe_with(place);
    if (!keyframe) {
      if (held_.size() > most_held) flush();
      return;
    }
    held_.erase(held_.begin(), held_.find(*keyframe));
    expected_place_ = *keyframe;
  }
  while (!held_.empty() && held_.begin()->first == expected_place_) release_first_held();
  // Whatever is still held waits for another gap, which gets the full time from here.
  waiting_since_ = now;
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

/// Where the key frame begins that this packet makes complete, if it does.
std::optional<std::int64_t> RtpReorderBuffer::whole_keyframe_with(std::int64_t place) const {
  const auto is_next = [](const auto& a, const auto& b) {
    return a->first + 1 == b->first && a->second.timestamp == b->second.timestamp;
  };
  // The new packet may be any part of the picture, so the search goes back to its start and on to
  // its marker: 12 joins 10, 11 and 13.
  auto first = held_.find(place), last = first;
  while (first != held_.begin() && is_next(std::prev(first), first)) --first;
  if (!begins_keyframe(first->second.payload)) return std::nullopt;
  while (!last->second.marker && std::next(last) != held_.end() && is_next(last, std::next(last))) ++last;
  return last->second.marker ? std::optional(first->first) : std::nullopt;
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
  // Both counters move together, also over a gap, and the cast takes 65535 on to 0.
  expected_place_ = place + 1;
  expected_ = static_cast<std::uint16_t>(packet.sequence + 1);
  in_order_.push_back(std::move(packet));
}

}  // namespace zelto::peer
