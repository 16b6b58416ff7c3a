#include "peer/video/host_video.hpp"

#include <chrono>
#include <utility>

#include "base/error.hpp"
#include "wire/control_words.hpp"

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;

constexpr std::uint64_t pictures_between_keyframes = 600;
constexpr Duration between_idle_notices = 1s;

}  // namespace

HostVideo::HostVideo(std::shared_ptr<media::FrameSlot> screen, VideoSize most, bool relay_only, bool high_profile,
                     platform::HardwareCodecs& codecs)
    : screen_(std::move(screen)), most_(most), relay_only_(relay_only), high_profile_(high_profile), codecs_(codecs) {}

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
  if (mirror == mirror_) return;
  mirror_ = std::move(mirror);
  mirror_waits_ = true;
  needs_keyframe_ |= mirror_->is_watched();  // whoever comes later asks for one
  news_.notify();
}

void HostVideo::on_keyframe_request() {
  if (sender_ && !sender_->on_keyframe_request()) return;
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
  while (!first) {
    first = co_await next_picture();
    if (!first && control_) co_await send_idle_notice();
  }
  first_picture_after_.set(SteadyClock::now() - start_);
  while (!sender_) co_await async::take(news_);
  co_await send_first(*first);
  co_await sender_->until_path_is_known();

  while (true) {
    follow_path();
    // A key frame takes the encoder some time, in which the queue on the way runs empty, too.
    if (!needs_keyframe_) {
      co_await sender_->until_path_is_free();
      follow_path();
    }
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
  const Instant refinement = refinement_due();
  Instant patience_ends = control_ ? std::min(last_sign_of_life_ + between_idle_notices, refinement) : Instant::max();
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
    if (SteadyClock::now() < refinement) co_return std::nullopt;
    is_refined_ = true;
    co_return co_await encode(media::PictureKind::refinement);
  }
  const bool needs_keyframe = std::exchange(needs_keyframe_, false) || is_keyframe_due();
  auto picture = co_await encode(pictures_ == 0   ? media::PictureKind::small_keyframe
                                 : needs_keyframe ? media::PictureKind::keyframe
                                                  : media::PictureKind::usual);
  if (picture) is_refined_ = false;
  co_return picture;
}

/// From time to time whatever happens; but a slow path only gets the key frames that somebody asks for.
bool HostVideo::is_keyframe_due() const {
  return pictures_ % pictures_between_keyframes == 0 && !quality_->saves_bits();
}

/// What stands still is shown as well as possible, once. On a path that this fills for a while it waits longer, or it
/// would get in the way of somebody who types.
Instant HostVideo::refinement_due() const {
  constexpr double quick_path = 500'000;  // bytes a second
  if (!control_ || !last_frame_ || is_refined_) return Instant::max();
  if (pictures_ == 1) return last_picture_;
  return last_picture_ + (sender_->rate() < quick_path ? 700ms : 500ms);
}

/// The last frame. Nothing comes back when it shows nothing new, or when its unit comes later.
async::Awaitable<std::optional<HostVideo::Picture>> HostVideo::encode(media::PictureKind kind) {
  const Instant now = SteadyClock::now();
  const Duration time = now - start_;
  media::EncoderSettings settings{.width = quality_->size().width,
                                  .height = quality_->size().height,
                                  .frame_rate = 60,
                                  .bit_rate = quality_->bit_rate(),
                                  .high_profile = high_profile_,
                                  .saves_bits = quality_->saves_bits()};
  if (kind == media::PictureKind::refinement) settings.bit_rate = highest_bit_rate(quality_->size());
  media::EncodeRequest request{
      .frame = last_frame_,
      .timestamp_us = static_cast<std::uint64_t>(std::chrono::duration_cast<std::chrono::microseconds>(time).count()),
      .kind = kind,
      .settings = settings};
  media::EncodeAnswer encoded = encoder_->encode(std::move(request));
  auto ready = co_await async::race(encoded, async::after(1s));
  // On a computer that stood still for a while only one of these seconds has passed. One that is busy, as many are that
  // need help, may take several for a large picture, and the viewer has to hear that somebody is there.
  for (int more = 29; ready.index() == 1 && more > 0; --more) {
    if (control_) co_await send_idle_notice();
    ready = co_await async::race(encoded, async::after(1s));
  }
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
    last_picture_ = SteadyClock::now();
    const Instant patience_ends = SteadyClock::now() + 1500ms;
    while (!control_ && SteadyClock::now() < patience_ends) {
      co_await async::race(news_, async::at(patience_ends));
    }
  }
  while (!control_) co_await async::take(news_);
}

async::Awaitable<> HostVideo::send(const Picture& picture) {
  const auto& [unit, captured_at] = picture;
  const bool is_first_good_one = pictures_ == 2 && !quality_->saves_bits();
  if (is_first_good_one) {
    co_await sender_->send_early(unit.annexb, captured_at);
  } else {
    co_await sender_->send(unit.annexb, captured_at, unit.keyframe);
  }
  last_picture_ = last_sign_of_life_ = SteadyClock::now();
  mirror_waits_ = mirror_waits_ && !unit.keyframe;
  if (!mirror_waits_) mirror_->mirror_encoded_frame(unit.annexb, captured_at);
}

async::Awaitable<> HostVideo::send_idle_notice() {
  if (SteadyClock::now() - last_sign_of_life_ < between_idle_notices) co_return;
  const async::Sent sent = co_await control_->send(as_bytes(wire::idle_notice));
  require(sent != async::Sent::closed, "Video idle notification failed");
  require(sent != async::Sent::full, "Video idle notification timed out");
  last_sign_of_life_ = SteadyClock::now();
}

/// The screen may have another size than before, or be another one.
void HostVideo::fit_size_to(const media::BgraFrame& frame) {
  const VideoSize native = size_within({frame.width, frame.height}, most_);
  if (std::exchange(native_, native) == native) return;
  if (quality_ && sender_) {
    quality_->change_screen(native, path());
  } else {
    quality_.emplace(start_, native, relay_only_);
  }
  if (!encoder_) {
    encoder_ = media::start_screen_encoder(native.width, native.height, quality_->bit_rate(), high_profile_, codecs_);
  }
}

/// Chooses anew what the pictures are like. Another encoder begins with a key frame.
void HostVideo::follow_path() {
  sender_->on_silence();
  const auto encoder = [&] { return std::pair(quality_->size(), quality_->saves_bits()); };
  const auto before = encoder();
  quality_->step(SteadyClock::now(), mode_, path(), encoder_label_ == "OpenH264");
  needs_keyframe_ |= encoder() != before;
}

PathState HostVideo::path() const {
  return {sender_->rate(), sender_->path().round_trip(), sender_->is_held_up()};
}

HostVideo::Figures HostVideo::figures() const {
  Figures figures{.pictures = pictures_, .encoder = encoder_label_};
  if (quality_) {
    figures.size = quality_->size();
    figures.bit_rate = quality_->bit_rate();
  }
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
