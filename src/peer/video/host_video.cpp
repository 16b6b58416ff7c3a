#include "peer/video/host_video.hpp"

#include <chrono>
#include <utility>

#include "base/error.hpp"

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;

constexpr std::uint64_t pictures_between_keyframes = 600;
constexpr Duration between_idle_notices = 1s;

std::size_t size_on_the_way(const rtc::RtpPacket& packet) {
  constexpr std::size_t header_size = 12;
  return packet.payload.size() + header_size;
}

}  // namespace

HostVideo::HostVideo(std::shared_ptr<media::FrameSlot> screen, VideoSize size, bool relay_only)
    : screen_(std::move(screen)), quality_(start_, size, relay_only) {
  start_encoder();
}

void HostVideo::set_track(std::shared_ptr<VideoTrack> track, std::shared_ptr<const wire::SessionConsent> consent) {
  track_ = std::move(track);
  consent_ = std::move(consent);
  news_.notify();
}

void HostVideo::set_control(std::shared_ptr<ControlLink> control) {
  control_ = std::move(control);
  news_.notify();
}

void HostVideo::on_keyframe_request() {
  pacer_.on_keyframe_request(SteadyClock::now());
  needs_keyframe_ = true;
  news_.notify();
}

/// A large picture may be on its way right now, so what the report says of the path holds at once.
void HostVideo::on_report(const wire::VideoReport& report) {
  const Instant now = SteadyClock::now();
  controller_.on_report(now, report);
  const bool is_path_free = controller_.has_report() && controller_.queue_delay() < 60ms;
  pacer_.set_limit(controller_.estimate());
  pacer_.set_gradual_growth(is_path_free);
  if (is_path_free) pacer_.on_delivery(now, controller_.delivered_rate());
}

void HostVideo::set_mode(VideoMode mode) {
  mode_ = mode;
  news_.notify();
}

async::Awaitable<> HostVideo::run() {
  std::optional<Picture> first;
  while (!first) first = co_await next_picture();
  while (!track_) co_await async::take(news_);
  co_await send_first(*first);

  while (true) {
    follow_path();
    if (const auto picture = co_await next_picture()) {
      co_await send(*picture);
    } else {
      co_await send_idle_notice();
    }
  }
}

/// The newest frame of the screen, or the last one again when the viewer or the encoder needs that. Nothing when there
/// is other work to do, or when it shows nothing new.
async::Awaitable<std::optional<HostVideo::Picture>> HostVideo::next_picture() {
  Instant patience_ends = control_ ? last_sign_of_life_ + between_idle_notices : Instant::max();
  const bool is_wanted_again = last_frame_ && (needs_keyframe_ || encoder_wants_more_);
  if (is_wanted_again) patience_ends = needs_keyframe_ ? Instant::min() : SteadyClock::now() + 2ms;
  auto ready = co_await async::race(screen_->newer_than(seen_frame_), async::at(patience_ends), news_);
  if (auto* const captured = std::get_if<0>(&ready)) {
    if (!*captured) throw EngineError(media::capture_error_text(captured->error()));
    seen_frame_ = (*captured)->sequence;
    last_frame_ = std::move((*captured)->frame);
  } else if (!is_wanted_again) {
    co_return std::nullopt;
  }
  co_return co_await encode(last_frame_);
}

/// Nothing comes back for a frame that shows nothing new, or whose unit comes later.
async::Awaitable<std::optional<HostVideo::Picture>> HostVideo::encode(media::SharedFrame frame) {
  const Duration time = SteadyClock::now() - start_;
  media::EncodeRequest request{
      .frame = std::move(frame),
      .timestamp_us = static_cast<std::uint64_t>(std::chrono::duration_cast<std::chrono::microseconds>(time).count()),
      .keyframe = std::exchange(needs_keyframe_, false) || pictures_ % pictures_between_keyframes == 0,
      .bit_rate = std::exchange(new_bit_rate_, std::nullopt)};
  auto ready = co_await async::race(encoder_->encode(std::move(request)), async::after(5s));
  auto* const answer = std::get_if<0>(&ready);
  require(answer != nullptr, "Screen video encoder stalled");
  require(answer->has_value(), "Screen video encoder stopped");
  media::EncodedPictureResult& result = **answer;
  if (!result) throw EngineError(std::string(media::encoder_error_text(result.error())));

  encoder_label_ = result->encoder_label;
  encoder_wants_more_ = result->awaiting_output;
  needs_keyframe_ = needs_keyframe_ || result->keyframe_pending;
  if (!result->unit) co_return std::nullopt;
  ++pictures_;
  co_return Picture{std::move(*result->unit), time};
}

/// The first picture leaves in small bursts, since nothing is known of the path yet. When the viewer does not come to
/// its control channel soon, the picture may have been lost.
async::Awaitable<> HostVideo::send_first(const Picture& picture) {
  constexpr std::size_t burst = 8;
  for (int times = 0; times < 2 && (times == 0 || !control_); ++times) {
    std::size_t count = 0;
    for (rtc::RtpPacket& packet : packetize(picture)) {
      co_await write(std::move(packet));
      if (++count % burst == 0) co_await async::sleep_for(2ms);
    }
    pacer_.on_keyframe_sent(SteadyClock::now());
    const Instant patience_ends = SteadyClock::now() + 1500ms;
    while (!control_ && SteadyClock::now() < patience_ends) {
      co_await async::race(news_, async::at(patience_ends));
    }
  }
  while (!control_) co_await async::take(news_);
}

async::Awaitable<> HostVideo::send(const Picture& picture) {
  std::vector<rtc::RtpPacket> packets = packetize(picture);
  std::size_t total = 0;
  for (const rtc::RtpPacket& packet : packets) total += size_on_the_way(packet);
  pacer_.on_feedback(SteadyClock::now(), total);
  for (rtc::RtpPacket& packet : packets) {
    while (const auto wait = pacer_.delay_for_send(SteadyClock::now(), size_on_the_way(packet))) {
      co_await async::sleep_for(*wait);
    }
    co_await write(std::move(packet));
  }
  last_sign_of_life_ = SteadyClock::now();
  if (picture.unit.keyframe) pacer_.on_keyframe_sent(last_sign_of_life_);
}

/// The track's clock shows when a picture was taken, however long the pause before it was.
std::vector<rtc::RtpPacket> HostVideo::packetize(const Picture& picture) {
  constexpr Duration least = 1us;
  track_->advance(picture.time - std::exchange(track_time_, picture.time + least));
  return track_->packetize(*consent_, picture.unit.annexb, least);
}

async::Awaitable<> HostVideo::write(rtc::RtpPacket packet) {
  const std::size_t size = size_on_the_way(packet);
  const std::uint16_t sequence = co_await track_->write(*consent_, std::move(packet));
  controller_.on_packet_sent(SteadyClock::now(), sequence, size);
}

async::Awaitable<> HostVideo::send_idle_notice() {
  if (SteadyClock::now() - last_sign_of_life_ < between_idle_notices) co_return;
  const async::Sent sent = co_await control_->send(as_bytes("zelto-video-idle-v1"));
  require(sent != async::Sent::closed, "Video idle notification failed");
  require(sent != async::Sent::full, "Video idle notification timed out");
  last_sign_of_life_ = SteadyClock::now();
}

/// Chooses size and bit rate anew.
void HostVideo::follow_path() {
  const Instant now = SteadyClock::now();
  controller_.on_silence(now);
  pacer_.set_limit(controller_.estimate());
  if (!quality_.step(now, mode_, pacer_.rate(), controller_.round_trip())) return;
  if (quality_.size() != encoder_size_ || encoder_label_ == "OpenH264") {
    start_encoder();
  } else {
    new_bit_rate_ = quality_.bit_rate();
  }
}

void HostVideo::start_encoder() {
  encoder_size_ = quality_.size();
  encoder_ = media::start_screen_encoder(encoder_size_.width, encoder_size_.height, quality_.bit_rate(), false);
  new_bit_rate_.reset();
  needs_keyframe_ = true;
}

}  // namespace zelto::peer
