/*
 * Captures a display of this computer, has it encoded for one connection, and keeps three tasks
 * going once the control channel is there: one follows the viewer's choices, one decides where the
 * pictures are mirrored, one logs figures. prepare() makes the worker that start() builds the
 * video on, and set_track() and set_control() need that video. The chosen display is shared with
 * other connections of the session, so it is changed here only while it still has the id that this
 * connection expects.
 */
#include "peer/session/own_screen.hpp"

#include <fmt/format.h>

#include <chrono>

#include "async/blocking.hpp"
#include "media/display_selection.hpp"
#include "peer/session/background_log.hpp"
#include "peer/session/perf_log.hpp"

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;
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

std::int64_t in_ms(Duration time) {
  return std::chrono::duration_cast<std::chrono::milliseconds>(time).count();
}

async::Awaitable<> log_first_picture(std::string session, async::CellReader<Duration> times) {
  const Duration time = co_await async::take(times);
  log_beside("peer", fmt::format("session={} host first picture encoded in {} ms", session, in_ms(time)));
}

}  // namespace

// The viewer's wish from before this connection goes ahead of the display in the session's grants.
// display_ reads wish_, and wish_ reads wishes_, so their order in the class has to stay.
OwnScreen::OwnScreen(std::shared_ptr<platform::Seat> seat, std::shared_ptr<media::SessionMirrors> mirrors,
                     const session::Session& session, std::string log_name, bool relay_only)
    : seat_(std::move(seat)),
      mirrors_(std::move(mirrors)),
      turns_(session.part<MirrorTurns>()),
      wishes_(session.part<ViewerChoices>()),
      wish_(wishes_->display.get().id),
      log_name_(std::move(log_name)),
      relay_only_(relay_only),
      display_(wish_.empty() ? session.facts.grants.source : wish_) {}

/// When this connection is given up, the one before goes on. Over that the viewer still points at what it chose there.
OwnScreen::~OwnScreen() {
  // The old choice comes back only while this connection is still the newest. replaced_wish_ is
  // set after place_, so place_ exists when it is read here.
  if (!replaced_wish_ || turns_->turn() != place_->number()) return;
  // Leaves the turn first, so that turn() then tells of the connection before.
  place_ = nullptr;
  if (turns_->turn() == 0) return;  // there is none
  wishes_->display.update([this](session::ChosenDisplay& chosen) {
    if (chosen.id == display_) chosen = *replaced_wish_;
  });
}

async::Awaitable<> OwnScreen::prepare() {
  worker_ = co_await capture();
  display_ = worker_->shown().get();
}

async::Awaitable<std::shared_ptr<media::CaptureWorker>> OwnScreen::capture() const {
  return async::blocking([seat = seat_, display = display_] {
    return std::make_shared<media::CaptureWorker>(media::resolve_display_selection_for_host(seat, display));
  });
}

void OwnScreen::start(async::TaskGroup& tasks, VideoSize most, bool high_profile) {
  video_ = std::make_shared<HostVideo>(worker_->slot(), most, relay_only_, high_profile);
  tasks_ = &tasks;
  tasks.start(video_, &HostVideo::run);
  tasks.start(log_first_picture(log_name_, video_->time_to_first_picture()));
}

void OwnScreen::set_track(std::shared_ptr<VideoTrack> track, std::shared_ptr<const wire::SessionConsent> consent) {
  video_->set_track(std::move(track), std::move(consent));
}

void OwnScreen::set_control(std::shared_ptr<ControlLink> control) {
  video_->set_control(std::move(control));
  place_ = MirrorTurns::enter(turns_);
  // The viewer has been told that it sees this one, whatever it once chose.
  wishes_->display.update([this](session::ChosenDisplay& chosen) {
    // The viewer has chosen again since this connection began, and that choice is left to
    // follow_viewer().
    if (chosen.id != wish_) return;
    // If the viewer wished for A but the capture settled on B, A is kept for the destructor and B
    // becomes the choice.
    if (!wish_.empty() && wish_ != display_) replaced_wish_ = chosen;
    chosen = {display_};
  });
  tasks_->start(shared_from_this(), &OwnScreen::follow_viewer);
  tasks_->start(shared_from_this(), &OwnScreen::take_turns);
  tasks_->start(shared_from_this(), &OwnScreen::log_figures);
}

/// The old display is shown until the new one is captured.
async::Awaitable<> OwnScreen::follow_viewer() {
  auto displays = wishes_->display.values();
  auto qualities = wishes_->quality.values();
  auto shown = worker_->shown().values();
  while (true) {
    const auto news = co_await async::race(displays, qualities, shown);
    if (const auto* const quality = std::get_if<1>(&news)) {
      video_->set_mode(mode_for(*quality));
    } else if (const auto* const display = std::get_if<2>(&news)) {
      // A choice that has moved on in the meantime must not be marked with what the old worker
      // shows.
      wishes_->display.update([&](session::ChosenDisplay& chosen) {
        if (chosen.id == display_) chosen.shown = *display;
      });
    } else {
      const session::ChosenDisplay& chosen = std::get<0>(news);
      if (chosen.id != display_) {
        display_ = chosen.id;
        const auto next = co_await capture();
        // The video gets the new slot before the old worker is let go. The reader of shown() has
        // to be replaced as well, or it would go on following the old worker.
        video_->set_screen(next->slot());
        worker_ = next;
        shown = worker_->shown().values();
      }
      // Runs even when the id is the same, so that a change of chosen.shown alone reaches the
      // mirror.
      mirror_->set_display(chosen.shown);
    }
  }
}

/// Colleagues watch what the newest connection shows.
async::Awaitable<> OwnScreen::take_turns() {
  auto turns = turns_->turns();
  while (true) {
    const bool is_own = co_await async::take(turns) == place_->number();
    // When it isn't this connection's turn, its pictures go to a fresh mirror that turns_ doesn't
    // know, so they don't mix with those of the newest connection.
    mirror_ = is_own ? turns_->mirror(*mirrors_) : std::make_shared<media::SessionMirror>();
    mirror_->set_display(wishes_->display.get().shown);
    video_->set_mirror(mirror_);
  }
}

async::Awaitable<> OwnScreen::log_figures() {
  Instant start = SteadyClock::now();
  HostVideo::Figures before = video_->figures();
  while (true) {
    co_await async::sleep_for(5s);
    const Instant now = SteadyClock::now();
    const HostVideo::Figures figures = video_->figures();
    // Divides by the time that really passed, since the sleep may last longer than 5 s. With 150
    // more pictures and 2,500,000 more bytes in 5 s, the log says 30.0 fps and 4000 kbps.
    const double seconds = std::chrono::duration<double>(now - start).count();
    append_perf_log(fmt::format(
        "{}\thost fps={:.1f} kbps={:.0f} size={}x{} target_kbps={} pace_kBs={:.0f} deliv_kBs={:.0f} rtt_ms={} "
        "queue_ms={} inflight_kB={} enc={}",
        relay_only_ ? "relay" : "direct", static_cast<double>(figures.pictures - before.pictures) / seconds,
        static_cast<double>(figures.bytes - before.bytes) * 8 / seconds / 1000, figures.size.width, figures.size.height,
        figures.bit_rate / 1000, figures.pacing_rate / 1000, figures.delivered_rate / 1000, in_ms(figures.round_trip),
        in_ms(figures.queue_delay), figures.bytes_in_flight / 1000, figures.encoder));
    start = now;
    before = figures;
  }
}

}  // namespace zelto::peer
