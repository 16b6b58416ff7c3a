/*
 * Measures a session between two engines from the pictures that reach the viewer. `begin_session`
 * waits for the first picture and `watch` goes on from there, both through `next_picture`, which
 * throws when none comes within 20 s. The delay is read from the time mark in the picture, so it
 * covers the way from drawing to arrival.
 */
#include "screen_link/whole_session.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <vector>

#include "base/error.hpp"
#include "screen_link/picture_record.hpp"
#include "screen_link/time_mark.hpp"

namespace zelto::screen_link {

using namespace std::chrono_literals;
using Seconds = std::chrono::duration<double>;
using test::EngineProcess;

void tell(const std::string& news) {
  fmt::print("  {}\n", news);
  std::fflush(stdout);
}

EngineProcess::Picture next_picture(EngineProcess& viewer, const std::string& session, bool compressed) {
  return require(viewer.next_picture(session, 20s, compressed), "The pictures stopped coming");
}

Watched watch(EngineProcess& viewer, const std::string& session, Duration time,
              const std::function<void()>& at_picture) {
  std::vector<Duration> delays;
  std::size_t pictures = 0;
  Watched watched;
  // The first picture only starts the clock and isn't counted: 600 more within 10 s give 60 a
  // second.
  const Instant start = next_picture(viewer, session).when;
  Instant last = start;
  while (last - start < time) {
    const auto [record, when] = next_picture(viewer, session);
    const auto delay = age_of_time_mark(frame_of(record, time_mark_area.height), when);
    // A picture with an unreadable mark still counts for the rate and the gaps.
    if (delay) delays.push_back(*delay);
    watched.longest_gap = std::max<Duration>(watched.longest_gap, when - last);
    last = when;
    ++pictures;
    at_picture();
  }
  require(!delays.empty(), "The pictures don't show the screen");
  // Puts only the median in its place, which is enough here; of four delays it is the third
  // smallest.
  std::ranges::nth_element(delays, delays.begin() + static_cast<std::ptrdiff_t>(delays.size() / 2));
  watched.delay = delays[delays.size() / 2];
  watched.pictures = static_cast<double>(pictures) / Seconds(last - start).count();
  return watched;
}

std::string begin_session(test::SignedInComputer& host, test::SignedInComputer& viewer) {
  const auto [session, agreed] = agree_to_session(viewer, host);
  const Instant first = next_picture(viewer, session).when;
  tell(fmt::format("{} sees the screen of {}, {:.2f} s after the person there agreed", viewer.number(), host.number(),
                   Seconds(first - agreed).count()));
  return session;
}

}  // namespace zelto::screen_link
