/*
 * Fetches units, decodes them away from the session's thread and tells the host what arrived. The
 * loop that waits for a unit also sends reports and key frame requests, and wakes for a new
 * control channel or the next due time. One decode runs at a time and its task stays in
 * `decoding_`, so an abandoned call leaves its result for the next one. A decode that yields no
 * picture makes a key frame wanted, until a unit with an IDR picture comes.
 */
#include "peer/video/viewer_video.hpp"

#include <algorithm>
#include <utility>

#include "async/blocking.hpp"
#include "base/error.hpp"
#include "wire/control_words.hpp"

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;

constexpr media::PictureLimit largest_picture{8192, 4320};
constexpr Duration between_keyframe_requests = 1s;

std::shared_ptr<media::H264Decoder> open_decoder() {
  auto decoder = media::open_h264_decoder(largest_picture);
  if (!decoder) throw EngineError(std::string(media::decoder_error_text(decoder.error())));
  return std::make_shared<media::H264Decoder>(std::move(*decoder));
}

void require_sent(async::Sent sent, std::string_view closed, std::string_view stuck) {
  require(sent != async::Sent::closed, closed);
  require(sent != async::Sent::full, stuck);
}

}  // namespace

ViewerVideo::ViewerVideo(rtc::RemoteTrack track)
    : receiver_(SteadyClock::now(), std::move(track)), decoder_(open_decoder()) {}

async::Awaitable<ReceivedPicture> ViewerVideo::next_picture() {
  const async::Executor executor = co_await boost::asio::this_coro::executor;
  while (true) {
    // A task left by an abandoned call is finished first; starting another would lose the unit it
    // holds.
    if (!decoding_) start_decoding(executor, co_await next_unit());
    if (auto picture = co_await take_decoded()) co_return std::move(*picture);
  }
}

async::Awaitable<std::optional<ReceivedPicture>> ViewerVideo::decode(VideoUnit unit) {
  // The old result is dropped, but its failure still counts: it may replace the decoder or make a
  // key frame wanted.
  if (decoding_) co_await take_decoded();  // for which somebody waited no longer
  start_decoding(co_await boost::asio::this_coro::executor, std::move(unit));
  co_return co_await take_decoded();
}

/// Decoding takes longer than anybody at the keyboard should wait, so it happens beside the session's thread.
void ViewerVideo::start_decoding(const async::Executor& executor, VideoUnit unit) {
  // The job holds its own share of the decoder, so replacing `decoder_` does not destroy the one
  // in use.
  decoding_ = async::spawn(executor, async::blocking([unit = std::move(unit), decoder = decoder_]() mutable {
                             auto picture = decoder->decode_h264_access_unit(unit.annexb, unit.timestamp_us());
                             return Decoded{std::move(unit), std::move(picture)};
                           }));
}

void ViewerVideo::reset_decoder() {
  decoder_ = open_decoder();
}

async::Awaitable<VideoUnit> ViewerVideo::next_unit() {
  while (true) {
    if (control_) {
      co_await send_report();
      if (needs_key_frame()) co_await send_keyframe_request();
    }
    // When the receiver is not the one that is ready, the loop starts over and sends what has
    // become due.
    auto ready = co_await async::race(receiver_, control_came_, Duty(*this));
    auto* const unit = std::get_if<0>(&ready);
    if (unit == nullptr) continue;
    VideoUnit next = require(std::move(*unit), "Remote video transport closed");
    if (annexb_has_idr(next.annexb)) needs_key_frame_ = false;
    co_return next;
  }
}

async::Awaitable<std::optional<ReceivedPicture>> ViewerVideo::take_decoded() {
  auto outcome = co_await decoding_.join();
  // Cleared before the outcome is unpacked, so even if that throws, the next call starts a new
  // decode.
  decoding_ = {};
  auto [unit, picture] = std::move(outcome).value();
  if (!picture) {
    // A new decoder would have the same limit, so this error ends the video, while others are
    // repaired by a fresh decoder and a key frame.
    if (picture.error() == media::DecoderError::dimensions_exceed_limit) {
      throw EngineError(std::string(media::decoder_error_text(picture.error())));
    }
    decoder_ = open_decoder();
  }
  if (!picture || !*picture) {
    needs_key_frame_ = true;
    co_return std::nullopt;
  }
  co_return ReceivedPicture{std::move(unit), std::move(**picture)};
}

async::Awaitable<> ViewerVideo::send_report() {
  const auto report =
      receiver_.reports().next_video_report(SteadyClock::now(), wanted_reports_ == WantedReports::version2);
  if (!report || wanted_reports_ == WantedReports::none) co_return;
  require_sent(co_await control_->send(wire::build_video_report_record(*report)), "Receive report failed",
               "Receive report timed out");
}

async::Awaitable<> ViewerVideo::send_keyframe_request() {
  const Instant now = SteadyClock::now();
  // A request at 10.0 s holds back the next until 11.0 s, the time for which `next_duty` wakes the
  // loop.
  if (now - last_keyframe_request_ < between_keyframe_requests) co_return;
  require_sent(co_await control_->send(as_bytes(wire::keyframe_request)), "Keyframe request failed",
               "Keyframe request timed out");
  last_keyframe_request_ = now;
}

/// When something is to be sent even if nothing arrives.
Instant ViewerVideo::next_duty() const {
  if (!control_) return Instant::max();
  const Instant request = needs_key_frame() ? last_keyframe_request_ + between_keyframe_requests : Instant::max();
  return std::min(request, receiver_.reports().deadline().value_or(Instant::max()));
}

}  // namespace zelto::peer
