#include "peer/session/viewer_screen.hpp"

#include "base/error.hpp"

namespace zelto::peer {

ViewerScreen::ViewerScreen(const session::PeerSessionStart& start)
    : session_(start.session->facts.peer_id), stream_(start.session_id), delivery_(start.video) {}

void ViewerScreen::set_control(std::shared_ptr<ControlLink> control, WantedReports reports) {
  control_ = std::move(control);
  reports_ = reports;
  if (video_) video_->set_control(control_, reports_);
}

async::Awaitable<> ViewerScreen::show(async::QueueReceiver<rtc::RemoteTrack> tracks) {
  video_ = std::make_shared<ViewerVideo>(require(co_await tracks.receive(), "Remote video transport closed"));
  if (control_) video_->set_control(control_, reports_);
  while (true) deliver(co_await video_->next_picture());
}

void ViewerScreen::deliver(const ReceivedPicture& picture) {
  ++pictures_;
  bytes_ += picture.unit.annexb.size();
  last_picture_ = SteadyClock::now();
  session::VideoOutput output =
      session::build_raw_frame_record(session_, pictures_, picture.unit.timestamp_us(), picture.frame);
  output.stream_id = stream_;
  delivery_->store_latest_video_picture(std::move(output));
  shown_.notify();
}

}  // namespace zelto::peer
