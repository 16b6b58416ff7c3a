#include "peer/video/video_sender.hpp"

#include <algorithm>
#include <chrono>
#include <utility>

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;

std::size_t size_on_the_way(const rtc::RtpPacket& packet) {
  constexpr std::size_t header_size = 12;
  return packet.payload.size() + header_size;
}

}  // namespace

async::Awaitable<> VideoSender::until_path_is_known() {
  const Instant patience_ends = SteadyClock::now() + 300ms;
  while (!controller_.has_report() && SteadyClock::now() < patience_ends) {
    co_await async::race(report_came_, async::at(patience_ends));
  }
}

async::Awaitable<> VideoSender::until_path_is_free() {
  const Instant patience_ends = SteadyClock::now() + 1500ms;
  while (controller_.is_congested() && SteadyClock::now() < patience_ends) {
    co_await async::race(report_came_, async::at(patience_ends));
  }
}

async::Awaitable<> VideoSender::send(BytesView access_unit, Instant captured_at, bool is_keyframe) {
  const Instant start = SteadyClock::now();
  std::vector<rtc::RtpPacket> packets = packetize(access_unit, captured_at);
  // On a full path lost packets of older pictures would only get in the way of the new start. Its first packet tells
  // the connection so, while the others wait for the queue on the way.
  if (is_keyframe && !packets.empty()) packets.front().is_new_start = controller_.is_full();
  is_sending_keyframe_ = is_keyframe;
  std::size_t total = 0;
  for (const rtc::RtpPacket& packet : packets) total += size_on_the_way(packet);
  pacer_.on_feedback(start, total);
  for (rtc::RtpPacket& packet : packets) {
    while (const auto wait = pacer_.delay_for_send(SteadyClock::now(), size_on_the_way(packet))) {
      co_await async::sleep_for(*wait);
    }
    const bool is_new_start = packet.is_new_start;
    co_await write(std::move(packet));
    if (is_new_start) co_await until_path_is_free();
  }
  const Instant end = SteadyClock::now();
  if (is_keyframe) {
    pacer_.on_keyframe_sent(end);
    keyframe_answer_ = end + controller_.round_trip() + controller_.queue_delay();
  }
  is_sending_keyframe_ = false;
  // In the beginning the pacer knows too little of the path for this to mean anything.
  is_late_ = !is_keyframe && end - start > 100ms && end - start_ > 2s;
}

async::Awaitable<> VideoSender::send_early(BytesView access_unit, Instant captured_at) {
  constexpr std::size_t burst = 8;
  std::size_t count = 0;
  for (rtc::RtpPacket& packet : packetize(access_unit, captured_at)) {
    co_await write(std::move(packet));
    if (++count % burst == 0) co_await async::sleep_for(2ms);
  }
  pacer_.on_keyframe_sent(SteadyClock::now());
}

bool VideoSender::on_keyframe_request() {
  const Instant now = SteadyClock::now();
  if (is_sending_keyframe_ || now < keyframe_answer_) return false;
  pacer_.on_keyframe_request(now);
  return true;
}

/// A large picture may be on its way right now, so what the report says of the path holds at once.
void VideoSender::on_report(const wire::VideoReport& report) {
  const Instant now = SteadyClock::now();
  controller_.on_report(now, report);
  const bool is_path_free = controller_.has_report() && controller_.queue_delay() < 60ms;
  pacer_.set_limit(controller_.limit());
  pacer_.set_gradual_growth(is_path_free);
  if (is_path_free) pacer_.on_delivery(now, controller_.delivered_rate());
  report_came_.notify();
}

void VideoSender::on_silence() {
  controller_.on_silence(SteadyClock::now());
  pacer_.set_limit(controller_.limit());
}

/// The track's clock shows when a picture was taken, however long the pause before it was.
std::vector<rtc::RtpPacket> VideoSender::packetize(BytesView access_unit, Instant captured_at) {
  constexpr Duration least = 1us;
  const Instant time = std::max(captured_at, track_time_.value_or(captured_at));
  track_->advance(time - track_time_.value_or(time));
  track_time_ = time + least;
  return track_->packetize(*consent_, access_unit, least);
}

async::Awaitable<> VideoSender::write(rtc::RtpPacket packet) {
  const std::size_t size = size_on_the_way(packet);
  const std::uint16_t sequence = co_await track_->write(*consent_, std::move(packet));
  controller_.on_packet_sent(SteadyClock::now(), sequence, size);
  bytes_sent_ += size;
}

}  // namespace zelto::peer
