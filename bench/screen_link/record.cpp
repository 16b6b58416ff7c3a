/*
 * Records two sessions at the viewer and checks the films they leave. The first runs in a child
 * process that kills itself, the second goes through a cut line, a new connection and a spoiled
 * frame before it is stopped in order. RecordedSession puts its own coroutine between the viewer's
 * frames and the real writer, which is where a frame gets spoiled. A network with the nftables
 * chain must be made before each session, since cut_line adds its rule there. The films of each
 * folder are then judged by damage, shape and total length.
 */
#include <fmt/format.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <thread>
#include <vector>

#include "base/error.hpp"
#include "features/recording/recording_writer.hpp"
#include "peer/session/played_session_test.hpp"
#include "platform/scripted/watcher_window.hpp"
#include "screen_link/own_process.hpp"
#include "screen_link/programs.hpp"
#include "screen_link/time_mark.hpp"
#include "screen_link/whole_session.hpp"
#include "support/own_network.hpp"
#include "support/played_film.hpp"

namespace zelto::screen_link {
namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;
using session::RecordingFrame;
using session::RecordingPhase;

/// A session between two engines whose screen moves, and a recording of it at the viewer.
class RecordedSession {
public:
  explicit RecordedSession(const fs::path& film) {
    // Waits for a first picture before recording, and for the recording phase before taking the
    // start time, so that neither wait counts towards the length the films are held to.
    require(session_.next_picture(), "No picture came");
    recordings().start_session_recording(
        id(), film, [this](session::RecordingJob job) { return write(&is_damaged_, std::move(job)); });
    reach(RecordingPhase::recording);
    start_ = SteadyClock::now();
  }

  void go_on(Duration time) {
    // Something must change all the time, or there would be no new pictures to record. At step 300
    // the square stands at x = 300 and its grey is 300 % 256 = 44, or 0x2c2c2c.
    for (const Instant end = SteadyClock::now() + time; SteadyClock::now() < end; std::this_thread::sleep_for(16ms)) {
      window_.draw(time_mark_area, draw_time_mark(SteadyClock::now()));
      window_.paint({static_cast<std::int16_t>(steps_ % 1000), 100, 200, 200}, 0x10101 * (steps_ % 256));
      ++steps_;
    }
  }

  /// Nothing passes between the two for so long.
  void cut_line(Duration time) {
    require(std::system("nft add rule inet cut input meta l4proto udp drop") == 0, "The line cannot be cut");
    go_on(time);
    // Takes the rule out but leaves the chain, so the line can be cut again.
    require(std::system("nft flush chain inet cut input") == 0, "The line cannot be opened");
  }

  void replace_connection() {
    // The old ends stay in ends_ until the new connection is made, because the check asks the old
    // viewer's end why it ended. An empty reason means that it ended well.
    auto next = session_.connect(&ends_);
    require(session_.reason_of_end(ends_.viewer).empty(), "The connection did not end well");
    ends_ = std::move(next);
  }

  /// The next piece of video reaches the writer spoiled.
  void damage_video() { is_damaged_ = true; }

  /// Gives how long it lasted.
  double stop() {
    recordings().stop_session_recording(id());
    // Taken before the wait for the file, so that the time for saving is not counted as film.
    const std::chrono::duration<double> time = SteadyClock::now() - start_;
    reach(RecordingPhase::saved_partial);
    return time.count();
  }

  /// Without any goodbye, but for the folder that would be left.
  [[noreturn]] void kill() const {
    // SIGKILL runs no destructors, so the folder has to be removed by hand first.
    fs::remove_all(session_.host.core.data_dir.parent_path());
    ::kill(::getpid(), SIGKILL);
    // Keeps the promise of noreturn, as the compiler cannot know that kill does not come back.
    std::abort();
  }

private:
  static async::Awaitable<> write(std::atomic<bool>* is_damaged, session::RecordingJob job) {
    // The writer gets the receiver of this new queue in place of the job's own, and this coroutine
    // hands the frames on from one to the other.
    auto passed_on = async::make_queue<RecordingFrame>(8);
    auto frames = std::exchange(job.frames, std::move(passed_on.receiver));
    auto writing =
        async::spawn(co_await boost::asio::this_coro::executor, features::run_recording_writer(std::move(job)));
    while (auto frame = co_await frames.receive()) {
      // The exchange clears the flag as it reads it, so one call of damage_video spoils one frame.
      if (is_damaged->exchange(false)) frame->access_unit.front() = 1;
      co_await passed_on.sender.send(std::move(*frame));
    }
    // Letting go of the sender ends the writer's queue, so that it can finish its file. Joining
    // before that would wait for ever. The value then passes on a failure of the writer.
    passed_on.sender = {};
    (co_await writing.join()).value();
  }

  session::RecordingRegistry& recordings() const { return *session_.viewer.core.recordings; }
  const Uuid& id() const { return session_.viewer.session->facts.peer_id; }

  void reach(RecordingPhase phase) const {
    for (const Instant end = SteadyClock::now() + 10s; SteadyClock::now() < end; std::this_thread::sleep_for(1ms)) {
      // The phase is looked at before the message, so a message that comes along with the awaited
      // phase is no failure. With another phase it is thrown at once, without waiting out the ten
      // seconds.
      const auto status = recordings().recording_status_for_session(id());
      if (status && status->phase == phase) return;
      require(!status || !status->message, status ? status->message.value_or("") : "");
    }
    throw EngineError("The recording did not get on");
  }

  // Stands before session_ and is therefore destroyed after it, since write holds a pointer to it.
  // session_ in turn has to come before ends_ and window_, which are made from it.
  std::atomic<bool> is_damaged_ = false;
  peer::PlayedSession session_{{.recording = true}};
  peer::PlayedSession::Ends ends_ = session_.connect();
  platform::WatcherWindow window_{session_.screen->display()};
  int steps_ = 0;
  Instant start_;
};

void make_network() {
  test::enter_own_network();
  require(std::system("nft 'add table inet cut; add chain inet cut input { type filter hook input priority 0; }'") == 0,
          "The line cannot be cut: that takes root and nftables");
}

/// What Chromium tells of a film after it has searched some places in it.
std::string seek_in_browser(const fs::path& film) {
  // The page lies beside the film because its video element names the film by file name alone.
  const fs::path page = film.string() + ".html";
  // The page counts as loading, and the browser waits, until the frame's document is closed.
  std::ofstream(page) << fmt::format(R"(<!doctype html><iframe></iframe><video src="{}"></video><pre></pre><script>
const page = document.querySelector('iframe').contentDocument, film = document.querySelector('video');
const told = [];
const end = () => {{ document.querySelector('pre').textContent = told.join(' '); page.close(); }};
page.open();
film.onerror = () => {{ told.push(film.error.message); end(); }};
film.onloadedmetadata = async () => {{
  for (const share of [0.9, 0.2, 0.6]) {{
    film.currentTime = share * film.duration;
    await new Promise((done) => {{ film.onseeked = done; }});
    told.push(`${{film.currentTime.toFixed(1)}} s`);
  }}
  end();
}};
</script>)",
                                     film.filename().string());
  const std::string told = test::output_of(
      fmt::format("chromium --headless --no-sandbox --disable-gpu --timeout=20000 --dump-dom 'file://{}' 2>/dev/null",
                  page.string()));
  fs::remove(page);
  // The page's text comes before the script in the dump, so the first match is the element that
  // the script has filled; 5 is the length of its opening tag.
  const std::size_t begin = told.find("<pre>") + 5;
  return told.substr(begin, told.find("</pre>") - begin);
}

/// What was recorded in so many seconds. On a busy computer the host sends smaller pictures for a while, and each size
/// has a film of its own.
void judge(const std::vector<fs::path>& films, double seconds) {
  double together = 0;
  for (const fs::path& file : films) {
    const test::PlayedFilm film(file);
    tell(fmt::format("{}: {} x {}, {:.1f} s, {} pictures; a browser finds {}", file.string(), film.width, film.height,
                     film.seconds, film.pictures, seek_in_browser(file)));
    require(film.complaints.empty(), "The film is damaged: " + film.complaints);
    // Allows 0.02 around 1.6, so 1280 x 800 passes and 1280 x 720, at 1.78, does not.
    require(film.height > 0 && std::abs(film.width * 1.0 / film.height - 1.6) < 0.02, "The film has another shape");
    together += film.seconds;
  }
  // The lengths are added up over all films, as one session may leave several.
  require(std::abs(together - seconds) < 1.2, fmt::format("The films last {:.1f} s of {:.1f}", together, seconds));
}

std::vector<fs::path> films_in(const fs::path& folder) {
  // The list is complete before judge starts, so the pages that seek_in_browser puts into the same
  // folder are not taken for films.
  const fs::directory_iterator entries(folder);
  return {begin(entries), end(entries)};
}

}  // namespace

void record(const std::string& folder_name) {
  const fs::path recorded = fs::absolute(folder_name) / "recorded";
  const fs::path killed = recorded / "killed", whole = recorded / "whole";
  fs::remove_all(recorded);  // of an earlier run
  for (const fs::path& folder : {killed, whole}) fs::create_directories(folder);

  // Comes before this process has a session, as a fork copies only the calling thread. The result
  // is ignored: the SIGKILL makes it false even when all went as planned.
  run_in_own_process([&] {
    make_network();
    RecordedSession session(killed / "session.mp4");
    session.go_on(6s);
    session.kill();
  });
  tell("left by an application that was killed:");
  judge(films_in(killed), 6);

  make_network();
  RecordedSession session(whole / "session.mp4");
  session.go_on(2s);
  session.cut_line(3s);
  session.go_on(2s);
  session.replace_connection();
  session.go_on(2s);
  session.damage_video();
  session.go_on(2s);
  const double seconds = session.stop();
  tell("recorded while the line was cut, the connection replaced and a picture spoiled:");
  // The five stretches make 11 s, but replacing the connection adds time of its own, so the
  // measured length is used.
  judge(films_in(whole), seconds);
}

}  // namespace zelto::screen_link
