#include "peer/session/viewer_watch.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cmath>

#include "async/within.hpp"
#include "base/error.hpp"
#include "features/input/input_sender.hpp"
#include "peer/session/background_log.hpp"
#include "peer/session/perf_log.hpp"
#include "peer/session/show_active.hpp"
#include "wire/control_words.hpp"

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;
using session::LiveConnection;

constexpr Duration longest_silence = 3s;

/// The pictures and bytes of about a second.
struct Window {
  Instant start = SteadyClock::now();
  std::uint64_t pictures = 0;
  std::uint64_t bytes = 0;
};

struct Figures {
  double pictures_per_second;
  std::uint32_t kbps;
};

Figures figures_since(const Window& window, const ViewerScreen& screen, Instant now) {
  const double seconds = std::max(0.1, std::chrono::duration<double>(now - window.start).count());
  const double kbps = std::round(static_cast<double>(screen.bytes() - window.bytes) * 8 / seconds / 1000);
  return {static_cast<double>(screen.pictures() - window.pictures) / seconds,
          static_cast<std::uint32_t>(std::min(kbps, 4'294'967'295.0))};
}

/// The way that the pictures take now, and not the one that was asked for.
std::string current_path(const PeerLink& link) {
  const auto pair = link.connection().selected_pair();
  return pair && pair->is_relayed ? "relay" : "direct";
}

/// Ends the connection before this one, if there still is one. What was typed over it needs an answer first.
async::Awaitable<> end_replaced_connection(PeerLink& link) {
  const auto replaced = std::exchange(link.start.replaced, std::nullopt);
  if (!replaced) co_return;
  co_await async::within(2s, features::until_input_has_moved(link.start.session));
  replaced->stop.raise();
}

Duration silence(const ViewerScreen& screen, const LiveConnection& connection) {
  return SteadyClock::now() - std::max(screen.last_picture(), connection.records->last_received());
}

}  // namespace

async::Awaitable<> publish_flow(std::shared_ptr<PeerLink> link, std::shared_ptr<ViewerScreen> screen,
                                LiveConnection connection) {
  co_await show_active(connection,
                       connection.grant.control
                           ? "Accepted · enrolled identity and DTLS verified · keyboard and mouse permitted"
                           : "Accepted · enrolled peer and actual DTLS certificate verified · view only",
                       screen->pictures());
  while (true) {
    co_await async::take(screen->shown());
    co_await end_replaced_connection(*link);
    co_await show_active(
        connection,
        screen->uses_hardware() ? "Remote video decoded with hardware acceleration" : "Remote video decoded",
        screen->pictures());
    co_await async::sleep_for(100ms);
  }
}

async::Awaitable<> watch_over_host(std::shared_ptr<PeerLink> link, std::shared_ptr<ViewerScreen> screen,
                                   LiveConnection connection) {
  const std::string session = link->start.session_id.text();
  const bool tells_of_idleness = connection.peer_can("vidle");
  const Instant start = SteadyClock::now();
  Instant last_request = start;
  Window window;
  while (true) {
    co_await async::sleep_for(1s);
    const Instant now = SteadyClock::now();
    require(screen->has_track() || now - start < 8s, "No remote video track arrived");
    // A new connection that shows nothing has still to replace the old one some time, but a host has half a minute for
    // its first picture. When it gives up, the old one goes on.
    if (now - start >= 35s) co_await end_replaced_connection(*link);

    const Duration silent_for = silence(*screen, connection);
    const Figures figures = figures_since(window, *screen, now);
    window = {now, screen->pictures(), screen->bytes()};
    const std::string path = current_path(*link);
    const std::string_view protocol = transport_name_for_log(link->transport);
    std::uint32_t host = 0;
    co_await connection.update([&](const session::SessionPlace& running) {
      running.condition.connection_path = path;
      running.condition.connection_protocol = protocol;
      running.condition.bitrate_kbps = figures.kbps;
      running.condition.video_stalled = silent_for >= longest_silence;
      if (running.watched != nullptr) host = running.watched->device;
    });
    append_perf_log(fmt::format(
        "viewer session={} host={} fps={:.1f} kbps={} rx_kb={} rtt_ms=0 loss_pct=0.0 target_kbps={} mode={} path={} "
        "proto={}",
        session.substr(0, 8), host, figures.pictures_per_second, figures.kbps, screen->bytes() / 1024, figures.kbps,
        screen->is_compressed() ? "hw" : "sw", path, protocol));

    if (silent_for >= longest_silence && now - last_request >= longest_silence) {
      last_request = now;
      const auto ms = std::chrono::duration_cast<std::chrono::milliseconds>(silent_for).count();
      log_beside("peer", fmt::format("session={} viewer requesting keyframe after {}ms liveness silence", session, ms));
      co_await connection.control->send(as_bytes(wire::keyframe_request));
    }
    require(!tells_of_idleness || silent_for <= 10s, "Remote video delivery timed out");
  }
}

}  // namespace zelto::peer
