#include "peer/session/viewer_screen.hpp"

#include <chrono>
#include <utility>

#include "base/error.hpp"
#include "media/h264_access_unit.hpp"

namespace zelto::peer {
namespace {

bool starts_stream(const VideoUnit& unit) {
  if (!annexb_has_idr(unit.annexb)) return false;
  const auto checked = media::h264_annexb_to_avcc(unit.annexb);
  return checked && checked->starts_stream();
}

}  // namespace

ViewerScreen::ViewerScreen(const session::PeerSessionStart& start)
    : session_(start.session->facts.peer_id), stream_(start.session_id), flags_(start.flags), delivery_(start.video) {}

void ViewerScreen::set_control(std::shared_ptr<ControlLink> control, WantedReports reports) {
  control_ = std::move(control);
  reports_ = reports;
  if (video_) video_->set_control(control_, reports_);
}

async::Awaitable<> ViewerScreen::show(async::QueueReceiver<rtc::RemoteTrack> tracks) {
  video_ = std::make_shared<ViewerVideo>(require(co_await tracks.receive(), "Remote video transport closed"));
  if (control_) video_->set_control(control_, reports_);
  is_compressed_ = delivery_->video_output_is_compressed();
  needs_keyframe_ = is_compressed_;
  auto replacements = flags_.hold_end.changes();
  while (true) {
    VideoUnit unit = co_await video_->next_unit();
    follow_output();
    last_keyframe_.reset();
    if (replacements.try_take() == false) {
      // The connection that was to take over has been given up.
      delivery_->attach_video_session_alias(session_, stream_);
      needs_keyframe_ |= is_compressed_;
    }
    if (needs_keyframe_ && !starts_stream(unit)) {
      video_->request_key_frame();
      continue;
    }
    needs_keyframe_ = false;
    std::optional<ReceivedPicture> picture;
    if (!is_compressed_) {
      picture = co_await video_->decode(std::move(unit));
      // The application may have begun to decode by itself meanwhile. It waits for a key frame.
      if (!picture || is_compressed_) continue;
    }
    // Another connection shows the pictures by now, while this one still carries what was typed.
    if (delivery_->is_replaced(stream_)) continue;
    picture ? show_picture(std::move(*picture)) : pass_on(unit);
  }
}

async::Awaitable<> ViewerScreen::serve_requests() {
  while (true) {
    co_await async::race(delivery_->output_changed(), witnesses_->key_frame_wanted());
    if (!video_) continue;
    follow_output();
    // A screen that stands still sends nothing by itself.
    video_->request_key_frame();
  }
}

/// The application may begin to decode by itself at any time, or leave it to us again.
void ViewerScreen::follow_output() {
  const bool is_compressed = delivery_->video_output_is_compressed();
  if (std::exchange(is_compressed_, is_compressed) == is_compressed) return;
  needs_keyframe_ = true;
  if (!is_compressed) {
    video_->reset_decoder();
  } else if (const auto shown = std::exchange(last_keyframe_, std::nullopt)) {
    needs_keyframe_ = !queue(*shown, true);
  }
}

void ViewerScreen::pass_on(const VideoUnit& unit) {
  note(unit);
  needs_keyframe_ = !queue(unit, starts_stream(unit));
}

/// False when the application does not keep up, so that it has to begin anew.
bool ViewerScreen::queue(const VideoUnit& unit, bool is_keyframe) {
  session::VideoOutput packet =
      session::build_h264_packet_record(session_, ++sequence_, unit.timestamp_us(), unit.annexb, is_keyframe);
  packet.stream_id = stream_;
  const bool keeps_up = delivery_->queue_compressed_video_packet(std::move(packet));
  if (!keeps_up) video_->request_key_frame();
  return keeps_up;
}

void ViewerScreen::show_picture(ReceivedPicture picture) {
  note(picture.unit);
  session::VideoOutput output =
      session::build_raw_frame_record(session_, ++sequence_, picture.unit.timestamp_us(), picture.frame);
  output.stream_id = stream_;
  delivery_->store_latest_video_picture(std::move(output));
  if (starts_stream(picture.unit)) last_keyframe_ = std::move(picture.unit);
}

void ViewerScreen::note(const VideoUnit& unit) {
  ++pictures_;
  bytes_ += unit.annexb.size();
  last_picture_ = SteadyClock::now();
  witnesses_->show({unit.annexb, unit.ticks});
  shown_.notify();
}

}  // namespace zelto::peer
