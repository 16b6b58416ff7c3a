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

async::Awaitable<> VideoSender::send(BytesView access_unit, Instant captured_at, bool is_keyframe) {
  std::vector<rtc::RtpPacket> packets = packetize(access_unit, captured_at);
  std::size_t total = 0;
  for (const rtc::RtpPacket& packet : packets) total += size_on_the_way(packet);
  pacer_.on_feedback(SteadyClock::now(), total);
  for (rtc::RtpPacket& packet : packets) {
    while (const auto wait = pacer_.delay_for_send(SteadyClock::now(), size_on_the_way(packet))) {
      co_await async::sleep_for(*wait);
    }
    co_await write(std::move(packet));
  }
  if (is_keyframe) pacer_.on_keyframe_sent(SteadyClock::now());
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

/// A large picture may be on its way right now, so what the report says of the path holds at once.
void VideoSender::on_report(const wire::VideoReport& report) {
  const Instant now = SteadyClock::now();
  controller_.on_report(now, report);
  const bool is_path_free = controller_.has_report() && controller_.queue_delay() < 60ms;
  pacer_.set_limit(controller_.estimate());
  pacer_.set_gradual_growth(is_path_free);
  if (is_path_free) pacer_.on_delivery(now, controller_.delivered_rate());
}

void VideoSender::on_silence() {
  controller_.on_silence(SteadyClock::now());
  pacer_.set_limit(controller_.estimate());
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
