#include "features/sound/own_sound.hpp"

#include "features/sound/audio_playback.hpp"
#include "features/sound/sound_sender.hpp"
#include "session/connection/viewer_choices.hpp"
#include "wire/control_words.hpp"

namespace zelto::features {
namespace {

using session::LiveConnection;

struct SoundTurns : session::ConnectionTurns {};

}  // namespace

async::Awaitable<> send_own_sound(LiveConnection connection) {
  if (connection.session->facts.is_colleague || !connection.peer_can("sound")) co_return;
  const auto sound = connection.session->part<session::ViewerChoices>()->sound;
  const auto turns = connection.session->part<SoundTurns>();
  co_await send_sound(connection, {wire::sound_prefix, sound, turns, start_system_sound_capture});
}

async::Awaitable<> play_sound_of_host(LiveConnection connection) {
  auto packets = sound_packets(connection, wire::sound_prefix);
  AudioPlayback playback;  // most sessions are silent
  while (const auto packet = co_await packets.receive()) {
    if (playback.play(*packet)) continue;
    playback = co_await start_audio_playback(connection.core.seat);
    // What came while the loudspeakers opened would be behind for as long as nothing pauses.
    while (packets.try_take().value_or(std::nullopt)) {
    }
  }
}

}  // namespace zelto::features
