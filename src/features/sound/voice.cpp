#include "features/sound/voice.hpp"

#include <fmt/format.h>

#include "async/blocking.hpp"
#include "features/sound/audio_playback.hpp"
#include "features/sound/sound_sender.hpp"
#include "platform/log.hpp"
#include "session/connection/viewer_choices.hpp"
#include "wire/control_words.hpp"

namespace zelto::features {
namespace {

using session::LiveConnection;

struct VoiceTurns : session::ConnectionTurns {};

void log_switch(bool on, bool has_microphone) {
  async::run_blocking([=] {
    platform::append_log_line(
        "voice", on ? fmt::format("two-way voice enabled (mic={})", has_microphone) : "two-way voice disabled");
  });
}

}  // namespace

async::Awaitable<> speak(LiveConnection connection) {
  const auto voice = connection.session->part<session::ViewerChoices>()->voice;
  const auto turns = connection.session->part<VoiceTurns>();
  return send_sound(std::move(connection), {wire::voice_prefix, voice, turns, start_microphone_capture, log_switch});
}

async::Awaitable<> hear_voice(LiveConnection connection) {
  const async::Executor executor = co_await boost::asio::this_coro::executor;
  auto packets = sound_packets(connection, wire::voice_prefix);
  auto wishes = connection.session->part<session::ViewerChoices>()->voice.values();
  bool is_on = false;
  async::Task<AudioPlayback> opening;
  AudioPlayback playback;
  while (true) {
    auto ready = co_await async::race(wishes, opening, packets);
    if (const auto* const wish = std::get_if<0>(&ready)) {
      if (std::exchange(is_on, *wish) == is_on) continue;
      playback = {};
    } else if (auto* const opened = std::get_if<1>(&ready)) {
      opening = {};
      AudioPlayback device = std::move(*opened).value();
      if (is_on) playback = std::move(device);
      continue;
    } else {
      const auto& packet = std::get<2>(ready);
      if (!packet) co_return;
      if (playback.play(*packet)) continue;
    }
    if (is_on && !opening) opening = async::spawn(executor, start_audio_playback(connection.core.seat));
  }
}

}  // namespace zelto::features
