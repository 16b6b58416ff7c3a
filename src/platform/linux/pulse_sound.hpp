#pragma once

#include <string>

#include "platform/sound.hpp"

namespace zelto::platform {

/// The devices of a PulseAudio server, or of another that speaks its protocol.
class PulseSound : public SoundDevices {
public:
  /// Without an address it is the server of this person; for a service of the system, of whoever is in front.
  explicit PulseSound(std::string server = "") : server_(std::move(server)) {}

  Open open_microphone(std::shared_ptr<SoundListener> listener, Duration patience) override;
  Open open_own_sound(std::shared_ptr<SoundListener> listener, Duration patience) override;
  Open open_loudspeakers(std::shared_ptr<SoundPlayer> player, Duration patience) override;

private:
  const std::string server_;
};

}  // namespace zelto::platform
