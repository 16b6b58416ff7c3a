#include "peer/video/video_rate_controller.hpp"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <ranges>

namespace zelto::peer {
namespace {

using Seconds = std::chrono::duration<double>;
using namespace std::chrono_literals;

constexpr double least_rate = 75'000;
constexpr double highest_rate = 20'000'000;
constexpr std::size_t most_sent_packets = 8192;

/// Below it the path is free, above the other it is full.
constexpr Duration free_path = 60ms, full_path = 150ms;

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

/// A path that is not full says little about itself by carrying less.
void VideoRateController::note_delivery(double rate) {
  const bool is_idle = queue_delay_ <= free_path && static_cast<double>(bytes_in_flight()) <= 0.15 * estimate_;
  if (delivered_rate_ == 0) {
    delivered_rate_ = rate;
  } else if (rate >= delivered_rate_ || !is_idle) {
    delivered_rate_ = 0.3 * rate + 0.7 * delivered_rate_;
  }
}

void VideoRateController::on_report(Instant now, const wire::VideoReport& report) {
  const auto newest_first = sent_ | std::views::reverse;
  const auto packet = std::ranges::find(newest_first, report.highest_sequence, &SentPacket::sequence);
  if (packet == newest_first.end()) return;
  last_report_ = now;
  delivered_bytes_ = std::max(delivered_bytes_, packet->total);
  note_times(now, *packet, report);
  if (report.since_previous_report > Duration{}) {
    note_delivery(report.received_bytes / Seconds(report.since_previous_report).count());
  }

  if (queue_delay_ > full_path) {
    reduce(now);
  } else if (queue_delay_ <= free_path) {
    grow(now);
  } else {
    grows_fast_ = false;
    last_hold_ = now;
  }
  last_update_ = now;
}

void VideoRateController::reduce(Instant now) {
  if (!is_over(last_reduction_, now, 1s)) return;
  double lower = 0.85 * estimate_;
  if (delivered_rate_ > 0) lower = std::min(lower, 1.4 * delivered_rate_);
  estimate_ = std::max(least_rate, lower);
  ceiling_ = std::max(estimate_, std::clamp(1.5 * delivered_rate_, least_rate, highest_rate));
  last_reduction_ = last_ceiling_change_ = now;
  grows_fast_ = false;
}

void VideoRateController::grow(Instant now) {
  if (!is_over(last_reduction_, now, 2s) || !is_over(last_hold_, now, 1s)) return;
  if (now - last_ceiling_change_ >= 8s && estimate_ >= 0.97 * ceiling_) {
    ceiling_ = std::min(1.25 * ceiling_, highest_rate);
    last_ceiling_change_ = now;
  }
  const double seconds = std::min(Seconds(now - last_update_).count(), 1.0);
  const double most = std::min({highest_rate, std::max(800'000.0, 3 * delivered_rate_), std::max(ceiling_, estimate_)});
  const double grown = std::min(std::pow(grows_fast_ ? 2.0 : 1.1, seconds) * estimate_, most);
  estimate_ = std::max({estimate_, grown, std::min(delivered_rate_, ceiling_)});
}

void VideoRateController::on_silence(Instant now) {
  if (!last_report_ || now - *last_report_ < 3s || now - last_update_ < 2s) return;
  estimate_ = std::max(estimate_ / 2, least_rate);
  last_update_ = now;
}

}  // namespace zelto::peer
