#include <fmt/format.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <thread>

#include "base/error.hpp"
#include "media/png.hpp"
#include "screen_link/moving_screen.hpp"
#include "screen_link/picture_record.hpp"
#include "screen_link/programs.hpp"
#include "screen_link/whole_session.hpp"
#include "support/local_services.hpp"
#include "support/own_home.hpp"
#include "support/own_network.hpp"
#include "support/signed_in_computer.hpp"

namespace zelto::screen_link {
namespace {

using namespace std::chrono_literals;
using Seconds = std::chrono::duration<double>;
using Milliseconds = std::chrono::duration<double, std::milli>;
using test::EngineProcess;

/// Waits until the session may get a new connection, and watches it taking over.
void renew(EngineProcess& viewer, const std::string& session) {
  tell("waiting up to half a minute, until the session may get a new connection");
  const Instant patience_ends = SteadyClock::now() + 40s;
  while (true) {
    try {
      viewer.call("remote_restart", json::object({{"session", session}}));
      break;
    } catch (const EngineError&) {
      if (SteadyClock::now() >= patience_ends) throw;
      std::this_thread::sleep_for(500ms);
    }
  }
  const Watched watched = watch(viewer, session, 4s);
  tell(fmt::format("a new connection took over; the longest time between two pictures was {:.0f} ms",
                   Milliseconds(watched.longest_gap).count()));
}

void keep_picture(EngineProcess& viewer, const std::string& session, const std::string& file) {
  const auto png = media::png_of(frame_of(next_picture(viewer, session).record));
  std::ofstream(file, std::ios::binary).write(as_text(png).data(), static_cast<std::streamsize>(png.size()));
  tell("received picture: " + file);
}

/// Makes a file of the received units that players open.
void keep_video(EngineProcess& viewer, const std::string& session, const std::string& file) {
  const std::string units = file + ".h264";
  constexpr std::size_t header = 32;
  std::ofstream out(units, std::ios::binary);
  std::optional<Instant> start;
  Instant last;
  std::size_t count = 0;
  while (!start || last - *start < 5s) {
    const auto [record, when] = next_picture(viewer, session, true);
    if (as_text(record.first(4)) != "ZRH1") continue;  // the last decoded picture, from before the first packet
    ++count;
    out.write(as_text(record).data() + header, static_cast<std::streamsize>(record.size() - header));
    last = when;
    if (!start) start = when;
  }
  out.close();
  const std::string rate = fmt::format("{:.2f}", static_cast<double>(count) / Seconds(last - *start).count());
  const char* const arguments[] = {"ffmpeg", "-nostdin",    "-loglevel", "error", "-y",         "-r",   rate.c_str(),
                                   "-i",     units.c_str(), "-c",        "copy",  file.c_str(), nullptr};
  pid_t process = 0;
  int status = posix_spawnp(&process, arguments[0], nullptr, nullptr, const_cast<char**>(arguments), environ);
  if (status == 0) waitpid(process, &status, 0);
  require(status == 0, "ffmpeg could not wrap the received video");
  std::filesystem::remove(units);
  tell("received video:   " + file);
}

/// People without an account get help under a number, too.
void wait_for_help(EngineProcess& computer) {
  const json::Value number = computer.call("rapid_assist_start", json::object({{"device_name", "Till 2"}}));
  tell(fmt::format("a third one, whose person has no account, waits for help as {}", json::write(number).view()));
}

}  // namespace

void demonstrate(const std::string& folder, bool with_renewal) {
  std::filesystem::create_directories(folder);
  const test::OwnHome home;
  test::enter_own_network_if_possible();
  test::LocalServices services;
  MovingScreen screen;
  screen.move(MovingScreen::Motion::text);
  fmt::print("Applications at the local services; one person wants to see the other's screen:\n");
  test::SignedInComputer host(home.folder() / "host", "Workshop", "pia@example.com", screen.display());
  test::SignedInComputer viewer(home.folder() / "viewer", "Laptop", "pia@example.com");
  tell(fmt::format("online as {} and {}", host.number(), viewer.number()));
  EngineProcess helped(home.folder() / "helped");
  wait_for_help(helped);

  const std::string session = begin_session(host, viewer);
  const Watched watched = watch(viewer, session, 5s);
  const json::Value status = viewer.status();
  const json::Value& shown = status["sessions"].array()->front();
  tell(fmt::format("connection: {}, {}; video: {:.0f} pictures a second, {:.0f} ms behind the screen",
                   shown["connection_path"].text().value_or("?"), shown["connection_protocol"].text().value_or("?"),
                   watched.pictures, Milliseconds(watched.delay).count()));
  if (with_renewal) renew(viewer, session);
  keep_picture(viewer, session, folder + "/received.png");
  keep_video(viewer, session, folder + "/received.mp4");

  viewer.call("remote_close", json::object({{"session", session}}));
  host.reach("ready");
  require(host.quit() && viewer.quit() && helped.quit(), "An application did not end well");
}

}  // namespace zelto::screen_link
