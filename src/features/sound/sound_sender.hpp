#pragma once

#include <functional>
#include <memory>
#include <string_view>

#include "features/sound/audio_capture.hpp"
#include "session/connection/connection_turns.hpp"
#include "session/connection/live_connection.hpp"

namespace zelto::features {

/// One kind of sound that crosses.
struct SoundWay {
  std::string_view prefix;                          // of its records
  async::Cell<bool> wanted;                         // lasts as long as the session
  std::shared_ptr<session::ConnectionTurns> turns;  // the newest connection sends
  async::Awaitable<AudioCapture> (*open)(std::shared_ptr<platform::Seat>);
  std::function<void(bool on, bool has_device)> report = [](bool, bool) {};  // of each switch
};

/// Listens and sends what it hears whenever that is wanted. The device is closed as soon as it is not, or when the
/// connection ends.
async::Awaitable<> send_sound(session::LiveConnection connection, SoundWay way);

}  // namespace zelto::features
