#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "async/queue.hpp"
#include "platform/seat.hpp"
#include "wire/sound_packet.hpp"
#include "wire/sound_resampler.hpp"

namespace zelto::features {

/// Makes packets of what a device hears. Those that nobody takes in time are lost, and silence makes none.
class SoundPacketizer : public platform::SoundListener {
public:
  explicit SoundPacketizer(async::QueueSender<wire::SoundPacket> packets) : packets_(std::move(packets)) {}

  bool begin(const platform::SoundFormat& format) override;
  void hear(std::span<const float> samples) override { process_captured_samples(samples); }

private:
  void process_captured_samples(std::span<const float> samples);

  const async::QueueSender<wire::SoundPacket> packets_;
  std::optional<wire::SoundResampler> resampler_;
  std::vector<std::int16_t> samples_;
  wire::SoundEncoderState encoder_;
};

/// A device that listens until this goes.
struct AudioCapture {
  async::QueueReceiver<wire::SoundPacket> packets;
  platform::SoundDevices::Open device;

  explicit operator bool() const { return device != nullptr; }
};

// Both open the device beside the session. It may take some seconds, and the result may be none. Whoever does not wait
// for it has no open device either.

async::Awaitable<AudioCapture> start_microphone_capture(std::shared_ptr<platform::Seat> seat);
async::Awaitable<AudioCapture> start_system_sound_capture(std::shared_ptr<platform::Seat> seat);

}  // namespace zelto::features
