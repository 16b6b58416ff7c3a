#include "peer/session/shared_screen.hpp"

#include "async/blocking.hpp"
#include "media/display_selection.hpp"

namespace zelto::peer {
namespace {

using session::ViewerChoices;

VideoMode mode_for(ViewerChoices::Quality quality) {
  switch (quality) {
    case ViewerChoices::Quality::automatic:
      break;
    case ViewerChoices::Quality::speed:
      return VideoMode::speed;
    case ViewerChoices::Quality::quality:
      return VideoMode::quality;
  }
  return VideoMode::automatic;
}

}  // namespace

SharedScreen::SharedScreen(std::shared_ptr<platform::Seat> seat, const session::Session& session)
    : seat_(std::move(seat)), wishes_(session.part<ViewerChoices>()), display_(wishes_->display.get()) {
  if (display_.empty()) display_ = session.facts.grants.source;
}

async::Awaitable<std::shared_ptr<media::CaptureWorker>> SharedScreen::start_capture() const {
  return async::blocking([seat = seat_, display = display_] {
    return std::make_shared<media::CaptureWorker>(media::resolve_display_selection_for_host(seat, display));
  });
}

async::Awaitable<std::shared_ptr<media::FrameSlot>> SharedScreen::capture() {
  worker_ = co_await start_capture();
  co_return worker_->slot();
}

async::Awaitable<std::vector<std::string>> SharedScreen::choices(bool knows_all_displays) const {
  return async::blocking([seat = seat_, display = display_, knows_all_displays] {
    return media::display_choice_ids(*seat, display, knows_all_displays);
  });
}

async::Awaitable<> SharedScreen::follow_viewer(std::shared_ptr<SharedScreen> screen, std::shared_ptr<HostVideo> video) {
  auto displays = screen->wishes_->display.values();
  auto qualities = screen->wishes_->quality.values();
  while (true) {
    auto chosen = co_await async::race(displays, qualities);
    if (const auto* const quality = std::get_if<1>(&chosen)) {
      video->set_mode(mode_for(*quality));
      continue;
    }
    std::string& display = std::get<0>(chosen);
    if (display.empty() || display == screen->display_) continue;
    screen->display_ = std::move(display);
    const auto next = co_await screen->start_capture();
    video->set_screen(next->slot());
    screen->worker_ = next;
  }
}

}  // namespace zelto::peer
