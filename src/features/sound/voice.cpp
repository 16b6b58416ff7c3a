#include "features/sound/voice.hpp"

#include <fmt/format.h>

#include "async/blocking.hpp"
#include "features/sound/audio_playback.hpp"
#include "features/sound/sound_sender.hpp"
#include "platform/log.hpp"
#include "session/connection/viewer_choices.hpp"

namespace zelto::features {
namespace {

using session::LiveConnection;

constexpr std::string_view prefix = "zelto-voice-v1:";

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
  return send_sound(std::move(connection), {prefix, voice, turns, start_microphone_capture, log_switch});
}

async::Awaitable<> hear_voice(LiveConnection connection) {
  const async::Executor executor = co_await boost::asio::this_coro::executor;
  const auto ring = std::make_shared<std::shared_ptr<SoundRingBuffer>>();  // while somebody hears it
  connection.records->on(prefix, [ring](BytesView record) {
    if (*ring) (*ring)->queue_voice_frame_for_playback(record.subspan(prefix.size()));
  });
  auto wishes = connection.session->part<session::ViewerChoices>()->voice.values();
  bool is_on = false;
  async::Task<AudioPlayback> opening;
  AudioPlayback playback;
  while (true) {
    auto ready = co_await async::race(wishes, opening);
    if (const auto* const wish = std::get_if<0>(&ready)) {
      if (std::exchange(is_on, *wish) == is_on) continue;
      playback = {};
      if (is_on && !opening) opening = async::spawn(executor, start_audio_playback(connection.core.seat));
    } else {
      opening = {};
      AudioPlayback device = std::move(std::get<1>(ready)).value();
      if (is_on) playback = std::move(device);
    }
    *ring = playback ? playback.ring : nullptr;
  }
}

}  // namespace zelto::features
