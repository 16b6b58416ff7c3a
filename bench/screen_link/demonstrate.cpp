#include <fmt/format.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <vector>

#include "base/error.hpp"
#include "screen_link/link.hpp"
#include "screen_link/programs.hpp"
#include "screen_link/roles.hpp"

namespace zelto::screen_link {
namespace {

using namespace std::chrono_literals;
using Seconds = std::chrono::duration<double>;

/// Makes a file of the received units that players open. Returns its name.
std::string wrap_video(const std::string& folder, double pictures_per_second) {
  const std::string units = folder + kept_units, video = folder + "/received.mp4";
  const std::string rate = fmt::format("{:.2f}", pictures_per_second);
  const char* const arguments[] = {"ffmpeg", "-nostdin",    "-loglevel", "error", "-y",          "-r",   rate.c_str(),
                                   "-i",     units.c_str(), "-c",        "copy",  video.c_str(), nullptr};
  pid_t process = 0;
  int status = posix_spawnp(&process, arguments[0], nullptr, nullptr, const_cast<char**>(arguments), environ);
  if (status == 0) waitpid(process, &status, 0);
  require(status == 0, "ffmpeg could not wrap the received video");
  std::filesystem::remove(units);
  return video;
}

}  // namespace

void demonstrate(const std::string& folder) {
  std::filesystem::create_directories(folder);
  fmt::print("Sharing a virtual screen with a second process on this computer for some seconds\n");
  std::fflush(stdout);
  Link link("", folder);
  link.screen().move(MovingScreen::Motion::text);
  const auto first = require(link.next_picture(SteadyClock::now() + 20s), "No picture came");
  fmt::print("  connection: {}, first picture after {:.2f} s\n", link.path(),
             Seconds(link.time_to_first_picture()).count());
  std::fflush(stdout);

  std::vector<Duration> delays;
  Instant last = first.when;
  std::size_t pictures = 0;
  while (const auto picture = link.next_picture(SteadyClock::now() + 10s)) {
    ++pictures;
    last = picture->when;
    if (picture->delay) delays.push_back(*picture->delay);
  }
  require(link.has_kept_all() && !delays.empty(), "The pictures stopped coming");
  const double rate = static_cast<double>(pictures) / Seconds(last - first.when).count();
  std::ranges::nth_element(delays, delays.begin() + static_cast<std::ptrdiff_t>(delays.size() / 2));
  fmt::print("  video: {:.0f} pictures a second, {:.0f} ms behind the screen\n", rate,
             1000 * Seconds(delays[delays.size() / 2]).count());
  fmt::print("  received picture: {}{}\n", folder, kept_picture);
  fmt::print("  received video:   {}\n", wrap_video(folder, rate));
}

}  // namespace zelto::screen_link
