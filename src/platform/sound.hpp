#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "base/clock.hpp"

namespace zelto::platform {

/// How a device takes or gives its samples: one for each channel, then those of the next moment.
struct SoundFormat {
  std::uint16_t channels = 0;
  std::uint32_t rate = 0;  // moments a second
};

/// Takes what a device hears, on the device's thread, which it must not hold up. The device lets go of it when it has
/// gone.
class SoundListener {
public:
  virtual ~SoundListener() = default;
  /// Called once, before any samples. False refuses the device.
  virtual bool begin(const SoundFormat& format) = 0;
  /// Samples lie between -1 and 1.
  virtual void hear(std::span<const float> samples) = 0;
};

/// Gives what a device plays, in the same way.
class SoundPlayer {
public:
  virtual ~SoundPlayer() = default;
  virtual bool begin(const SoundFormat& format) = 0;
  virtual void play(std::span<float> samples) = 0;
};

/// The microphone and the loudspeakers that this person chose.
class SoundDevices {
public:
  virtual ~SoundDevices() = default;

  /// A device that is in use until the last holder lets go of it.
  using Open = std::shared_ptr<void>;

  // All of these block. Empty when there is no such device, and when it takes longer than `patience`: then it is left
  // alone for good.

  virtual Open open_microphone(std::shared_ptr<SoundListener> listener, Duration patience) = 0;
  /// Hears what this computer plays.
  virtual Open open_own_sound(std::shared_ptr<SoundListener> listener, Duration patience) = 0;
  virtual Open open_loudspeakers(std::shared_ptr<SoundPlayer> player, Duration patience) = 0;
};

}  // namespace zelto::platform
