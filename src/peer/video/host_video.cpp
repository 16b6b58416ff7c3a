#include "peer/video/host_video.hpp"

#include <chrono>
#include <utility>

#include "base/error.hpp"

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;

constexpr std::uint64_t pictures_between_keyframes = 600;
constexpr Duration between_idle_notices = 1s;

}  // namespace

HostVideo::HostVideo(std::shared_ptr<media::FrameSlot> screen, VideoSize most, bool relay_only)
    : screen_(std::move(screen)), most_(most), relay_only_(relay_only) {}

void HostVideo::set_track(std::shared_ptr<VideoTrack> track, std::shared_ptr<const wire::SessionConsent> consent) {
  sender_.emplace(std::move(track), std::move(consent));
  news_.notify();
}

void HostVideo::set_control(std::shared_ptr<ControlLink> control) {
  control_ = std::move(control);
  news_.notify();
}

void HostVideo::set_screen(std::shared_ptr<media::FrameSlot> screen) {
  screen_ = std::move(screen);
  seen_frame_ = 0;
  news_.notify();
}

void HostVideo::set_mirror(std::shared_ptr<media::SessionMirror> mirror) {
  mirror_ = std::move(mirror);
  mirror_waits_ = needs_keyframe_ = true;
  news_.notify();
}

void HostVideo::on_keyframe_request() {
  if (sender_) sender_->on_keyframe_request();
  needs_keyframe_ = true;
  news_.notify();
}

void HostVideo::on_report(const wire::VideoReport& report) {
  if (sender_) sender_->on_report(report);
}

void HostVideo::set_mode(VideoMode mode) {
  mode_ = mode;
  news_.notify();
}

async::Awaitable<> HostVideo::run() {
  std::optional<Picture> first;
  while (!first) first = co_await next_picture();
  while (!sender_) co_await async::take(news_);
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
  // Others may take their places meanwhile.
  const auto screen = screen_;
  const auto mirror = mirror_;
  auto ready =
      co_await async::race(screen->newer_than(seen_frame_), async::at(patience_ends), news_, mirror->keyframe_wanted());
  if (ready.index() == 3) needs_keyframe_ = true;
  if (auto* const captured = std::get_if<0>(&ready)) {
    if (screen != screen_) co_return std::nullopt;
    if (!*captured) throw EngineError(media::capture_error_text(captured->error()));
    seen_frame_ = (*captured)->sequence;
    last_frame_ = std::move((*captured)->frame);
    fit_size_to(*last_frame_);
  } else if (!is_wanted_again) {
    co_return std::nullopt;
  }
  co_return co_await encode(last_frame_);
}

/// Nothing comes back for a frame that shows nothing new, or whose unit comes later.
async::Awaitable<std::optional<HostVideo::Picture>> HostVideo::encode(media::SharedFrame frame) {
  const Instant now = SteadyClock::now();
  media::EncodeRequest request{
      .frame = std::move(frame),
      .timestamp_us =
          static_cast<std::uint64_t>(std::chrono::duration_cast<std::chrono::microseconds>(now - start_).count()),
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
  co_return Picture{std::move(*result->unit), now};
}

/// When the viewer does not come to its control channel soon, the picture may have been lost.
async::Awaitable<> HostVideo::send_first(const Picture& picture) {
  for (int times = 0; times < 2 && (times == 0 || !control_); ++times) {
    co_await sender_->send_early(picture.unit.annexb, picture.captured_at);
    const Instant patience_ends = SteadyClock::now() + 1500ms;
    while (!control_ && SteadyClock::now() < patience_ends) {
      co_await async::race(news_, async::at(patience_ends));
    }
  }
  while (!control_) co_await async::take(news_);
}

async::Awaitable<> HostVideo::send(const Picture& picture) {
  const auto& [unit, captured_at] = picture;
  co_await sender_->send(unit.annexb, captured_at, unit.keyframe);
  last_sign_of_life_ = SteadyClock::now();
  mirror_waits_ = mirror_waits_ && !unit.keyframe;
  if (!mirror_waits_) mirror_->mirror_encoded_frame(unit.annexb, captured_at);
}

async::Awaitable<> HostVideo::send_idle_notice() {
  if (SteadyClock::now() - last_sign_of_life_ < between_idle_notices) co_return;
  const async::Sent sent = co_await control_->send(as_bytes("zelto-video-idle-v1"));
  require(sent != async::Sent::closed, "Video idle notification failed");
  require(sent != async::Sent::full, "Video idle notification timed out");
  last_sign_of_life_ = SteadyClock::now();
}

/// The screen may have another size than before, or be another one.
void HostVideo::fit_size_to(const media::BgraFrame& frame) {
  const VideoSize native = size_within({frame.width, frame.height}, most_);
  if (std::exchange(native_, native) == native) return;
  if (quality_ && sender_) {
    quality_->change_screen(native, sender_->rate(), sender_->path().round_trip());
  } else {
    quality_.emplace(start_, native, relay_only_);
  }
  start_encoder();
}

/// Chooses size and bit rate anew.
void HostVideo::follow_path() {
  sender_->on_silence();
  if (!quality_->step(SteadyClock::now(), mode_, sender_->rate(), sender_->path().round_trip())) return;
  if (quality_->size() != encoder_size_ || encoder_label_ == "OpenH264") {
    start_encoder();
  } else {
    new_bit_rate_ = quality_->bit_rate();
  }
}

void HostVideo::start_encoder() {
  encoder_size_ = quality_->size();
  encoder_ = media::start_screen_encoder(encoder_size_.width, encoder_size_.height, quality_->bit_rate(), false);
  new_bit_rate_.reset();
  needs_keyframe_ = true;
}

HostVideo::Figures HostVideo::figures() const {
  Figures figures{.pictures = pictures_, .size = encoder_size_, .encoder = encoder_label_};
  if (quality_) figures.bit_rate = quality_->bit_rate();
  if (!sender_) return figures;
  const VideoRateController& path = sender_->path();
  figures.bytes = sender_->bytes_sent();
  figures.pacing_rate = sender_->rate();
  figures.delivered_rate = path.delivered_rate();
  figures.round_trip = path.round_trip();
  figures.queue_delay = path.queue_delay();
  figures.bytes_in_flight = path.bytes_in_flight();
  return figures;
}

}  // namespace zelto::peer
