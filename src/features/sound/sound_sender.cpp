#include "features/sound/sound_sender.hpp"

#include <chrono>
#include <utility>

namespace zelto::features {
namespace {

using namespace std::chrono_literals;

/// What is late is of no use: sound gives way to everything else on the channel.
async::Awaitable<> send_packet(const session::LiveConnection& connection, std::string_view prefix,
                               const wire::SoundPacket& packet) {
  constexpr std::size_t most_ahead = 32'768;
  SecretBytes record(prefix.begin(), prefix.end());
  record.insert(record.end(), packet.begin(), packet.end());
  co_await connection.control->send_behind(most_ahead, record, 500ms);
}

}  // namespace

async::Awaitable<> send_sound(session::LiveConnection connection, SoundWay way) {
  const async::Executor executor = co_await boost::asio::this_coro::executor;
  auto wishes = way.wanted.values();
  bool is_on = false;
  bool is_taking_over = way.wanted.get();  // from another connection: nobody switched anything
  async::Task<AudioCapture> opening;
  AudioCapture capture;
  std::unique_ptr<session::ConnectionTurns::Place> place;
  while (true) {
    auto ready = co_await async::race(wishes, opening, capture.packets);
    if (const auto* const wish = std::get_if<0>(&ready)) {
      if (std::exchange(is_on, *wish) == is_on) continue;
      opening = {};
      capture = {};
      place.reset();
      if (is_on) {
        opening = async::spawn(executor, way.open(connection.core.seat));
      } else {
        way.report(false, false);
      }
    } else if (auto* const opened = std::get_if<1>(&ready)) {
      opening = {};
      capture = std::move(*opened).value();
      if (!std::exchange(is_taking_over, false)) way.report(true, static_cast<bool>(capture));
      // Until now the connection before had it.
      if (capture) place = session::ConnectionTurns::enter(way.turns);
    } else if (const auto& packet = std::get<2>(ready); packet && way.turns->turn() == place->number()) {
      co_await send_packet(connection, way.prefix, *packet);
    }
  }
}

}  // namespace zelto::features
