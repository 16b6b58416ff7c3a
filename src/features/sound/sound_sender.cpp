#include "features/sound/sound_sender.hpp"

#include <chrono>
#include <utility>

namespace zelto::features {
namespace {

using namespace std::chrono_literals;

constexpr Duration between_tries = 5s;

/// What is late is of no use: sound gives way to everything else on the channel.
async::Awaitable<> send_packet(const session::LiveConnection& connection, std::string_view prefix,
                               const wire::SoundPacket& packet) {
  constexpr std::size_t most_ahead = 8'192;
  SecretBytes record(prefix.begin(), prefix.end());
  record.insert(record.end(), packet.begin(), packet.end());
  co_await connection.control->send_behind(most_ahead, record, 500ms);
}

}  // namespace

async::Awaitable<> send_sound(session::LiveConnection connection, SoundWay way) {
  const async::Executor executor = co_await boost::asio::this_coro::executor;
  auto wishes = way.wanted.values();
  bool is_on = false;
  bool is_reported = way.wanted.get();  // by another connection, from which this one takes over
  async::Task<AudioCapture> opening;
  AudioCapture capture;
  async::At next_try = async::after(0s);
  std::unique_ptr<session::ConnectionTurns::Place> place;
  while (true) {
    auto ready =
        co_await async::race(wishes, opening, capture.packets, async::when(is_on && !opening && !capture, next_try));
    if (const auto* const wish = std::get_if<0>(&ready)) {
      if (std::exchange(is_on, *wish) == is_on) continue;
      capture = {};
      place.reset();
      // One opens at a time, however often the peer changes its mind: each that was given up would still open.
      if (is_on && !opening) opening = async::spawn(executor, way.open(connection.core.seat));
      if (!is_on && std::exchange(is_reported, false)) way.report(false, false);
    } else if (auto* const opened = std::get_if<1>(&ready)) {
      opening = {};
      AudioCapture device = std::move(*opened).value();
      if (!is_on) continue;
      capture = std::move(device);
      if (!std::exchange(is_reported, true)) way.report(true, static_cast<bool>(capture));
      if (!capture) {
        place.reset();
        next_try = async::after(between_tries);
      } else if (!place) {  // until now the connection before had it
        place = session::ConnectionTurns::enter(way.turns);
      }
    } else if (const auto* const packet = std::get_if<2>(&ready); packet == nullptr || !*packet) {
      // The device has gone, or there was none. The person may plug one in, or sign in and have one.
      capture = {};
      opening = async::spawn(executor, way.open(connection.core.seat));
    } else if (way.turns->turn() == place->number()) {
      co_await send_packet(connection, way.prefix, **packet);
    }
  }
}

}  // namespace zelto::features
