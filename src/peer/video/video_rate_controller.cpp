#include "peer/video/video_rate_controller.hpp"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <ranges>
#include <utility>

namespace zelto::peer {
namespace {

using Seconds = std::chrono::duration<double>;
using namespace std::chrono_literals;

constexpr double least_rate = 75'000;
constexpr double highest_rate = 20'000'000;
constexpr std::size_t most_sent_packets = 8192;

/// Reports cannot say a longer time.
constexpr Duration longest_hold = 65'535ms;

bool is_over(const std::optional<Instant>& event, Instant now, Duration age) {
  return !event || now - *event >= age;
}

}  // namespace

void VideoRateController::on_packet_sent(Instant now, std::uint16_t sequence, std::size_t bytes) {
  sent_bytes_ += bytes;
  sent_.push_back({now, sequence, sent_bytes_});
  if (sent_.size() > most_sent_packets) sent_.pop_front();
}

/// Reports of the second version tell when the packet arrived on the viewer's clock. Others may only be late
/// themselves, for want of anything better that counts as a queue too.
void VideoRateController::note_times(Instant now, const SentPacket& packet, const wire::VideoReport& report) {
  if (report.since_newest_packet >= longest_hold) return;
  const Duration round_trip = std::max(now - packet.when - report.since_newest_packet, Duration{});
  round_trips_.add(now, round_trip);
  queue_delay_ = round_trip - round_trips_.get();
  if (!report.version2) return;
  const Duration arrival = std::chrono::milliseconds(report.elapsed_ms) - report.since_newest_packet;
  const Duration transit = arrival - packet.when.time_since_epoch();
  transits_.add(now, transit);
  queue_delay_ = transit - transits_.get();
}

void VideoRateController::note_delivery(double rate) {
  std::shift_right(last_rates_.begin(), last_rates_.end(), 1);
  last_rates_.front() = rate;
  if (delivered_rate_ == 0) {
    delivered_rate_ = rate;
  } else if (rate >= delivered_rate_ || is_steadily_busy()) {
    delivered_rate_ = 0.3 * rate + 0.7 * delivered_rate_;
  }
}

/// A short queue drops packets before it looks full. Some packets are always lost, so a few reports count together.
void VideoRateController::note_loss(double expected, double received) {
  constexpr double memory = 0.7, much = 0.1;
  expected_lately_ = memory * expected_lately_ + expected;
  received_lately_ = memory * received_lately_ + received;
  loses_much_ = received_lately_ < (1 - much) * expected_lately_;
}

bool VideoRateController::is_congested() const {
  return counts_bytes_ && (queue_delay_ > full_path || is_filling_) &&
         static_cast<double>(bytes_in_flight()) > Seconds(full_path).count() * carried_rate(is_moving_);
}

/// Else the path had less to carry than it can.
bool VideoRateController::is_any_overdue(Instant now) const {
  const auto first = std::ranges::upper_bound(sent_, delivered_bytes_, {}, &SentPacket::total);
  return first != sent_.end() && now - first->when > round_trip() + free_path / 2;
}

bool VideoRateController::is_busy() const {
  constexpr std::uint64_t some_packets = 3600;
  if (!has_overdue_ || bytes_in_flight() < some_packets) return false;
  return loses_much_ || queue_delay_ > free_path || static_cast<double>(bytes_in_flight()) > 0.15 * estimate_;
}

/// What a full path carries, known from the first reports on. One alone counts when it is sure: a path that only stands
/// still for a moment makes good for it before or after.
double VideoRateController::carried_rate(bool is_sure) const {
  if (!is_steadily_busy()) return delivered_rate_;
  return std::min(delivered_rate_, is_sure ? last_rates_.front() : *std::ranges::max_element(last_rates_));
}

void VideoRateController::on_report(Instant now, const wire::VideoReport& report) {
  const auto newest_first = sent_ | std::views::reverse;
  const auto packet = std::ranges::find(newest_first, report.highest_sequence, &SentPacket::sequence);
  if (packet == newest_first.end()) return;
  last_report_ = now;
  const std::uint64_t delivered_before = std::exchange(delivered_bytes_, std::max(delivered_bytes_, packet->total));
  note_times(now, *packet, report);
  has_overdue_ = is_any_overdue(now);
  // There may be viewers that count pictures instead of bytes. Their numbers say nothing.
  const std::uint64_t expected = delivered_bytes_ - delivered_before;
  if (expected > 0) counts_bytes_ = report.received_bytes >= expected / 100;
  if (counts_bytes_) note_loss(static_cast<double>(expected), report.received_bytes);
  // The viewer's first report covers the time before the first packet, too.
  const Duration time = std::min(report.since_previous_report, now - sent_.front().when);
  if (counts_bytes_ && time > Duration{}) note_delivery(report.received_bytes / Seconds(time).count());
  is_moving_ = report.since_previous_report < 130ms && report.since_newest_packet < 30ms;
  // What is on its way will wait too long, though the packets that came did not yet.
  is_filling_ =
      counts_bytes_ && has_overdue_ && queue_delay_ > free_path &&
      static_cast<double>(bytes_in_flight()) > Seconds(round_trip() + full_path).count() * last_rates_.front();

  const bool was_full = std::exchange(was_full_, is_full());
  if (is_full()) {
    // One report alone may tell of a moment in which nothing moved.
    if (was_full || loses_much_ || is_steadily_busy()) reduce(now);
  } else if (queue_delay_ <= free_path) {
    grow(now);
  } else {
    grows_fast_ = false;
    last_hold_ = now;
  }
  was_busy_ = is_busy();
  last_update_ = now;
}

/// Step by step, but a path that carries clearly less is believed at once.
void VideoRateController::reduce(Instant now) {
  const double carried = carried_rate(is_moving_ && loses_much_);  // nothing is lost where nothing moves
  double lower = 0.85 * estimate_;
  if (carried > 0 && 1.4 * carried < lower) {
    lower = 1.4 * carried;
  } else if (!is_over(last_reduction_, now, 1s)) {
    return;
  }
  estimate_ = std::max(least_rate, lower);
  if (is_steadily_busy()) full_rate_ = delivered_rate_ = carried;
  last_reduction_ = now;
  grows_fast_ = false;
}

void VideoRateController::grow(Instant now) {
  // Carrying clearly more than it could before, the path is another one now, or had only stood still.
  if (full_rate_ > 0 && delivered_rate_ > 1.15 * full_rate_) grows_fast_ = true;
  if (!grows_fast_ && (!is_over(last_reduction_, now, 2s) || !is_over(last_hold_, now, 1s))) return;
  const double seconds = std::min(Seconds(now - last_update_).count(), 1.0);
  const double most = std::max(800'000.0, 3 * delivered_rate_);
  const double grown = std::min(std::exp2(seconds / (grows_fast_ ? 1 : 4)) * estimate_, most);
  const double proven = (grows_fast_ ? 2 : 1) * delivered_rate_;  // it may be this side that sent no more
  estimate_ = std::min(std::max({estimate_, grown, proven}), highest_rate);
}

void VideoRateController::on_silence(Instant now) {
  if (!last_report_ || now - *last_report_ < 3s || now - last_update_ < 2s) return;
  estimate_ = std::max(estimate_ / 2, least_rate);
  last_update_ = now;
}

}  // namespace zelto::peer
