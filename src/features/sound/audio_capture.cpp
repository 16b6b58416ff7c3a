/*
 * Opens a microphone or the system's own sound on a blocking thread and makes encoded packets of
 * what it hears. The device first gives its format to `begin`, which sets up the resampler that
 * the samples then need. Packets go into a bounded queue, whose receiver is handed out together
 * with the device; without a device the result is empty.
 */
#include "features/sound/audio_capture.hpp"

#include <chrono>

#include "async/blocking.hpp"

namespace zelto::features {
namespace {

using namespace std::chrono_literals;
using platform::SoundDevices;

using Opening = SoundDevices::Open (SoundDevices::*)(std::shared_ptr<platform::SoundListener>, Duration);

async::Awaitable<AudioCapture> start_capture(std::shared_ptr<platform::Seat> seat, Opening open, Duration patience,
                                             std::size_t most_packets) {
  auto [sender, packets] = async::make_queue<wire::SoundPacket>(most_packets);
  const auto listener = std::make_shared<SoundPacketizer>(std::move(sender));
  auto device = co_await async::blocking([=] { return (seat->sound().*open)(listener, patience); });
  if (!device) co_return AudioCapture{};
  co_return AudioCapture{std::move(packets), std::move(device)};
}

}  // namespace

bool SoundPacketizer::begin(const platform::SoundFormat& format) {
  resampler_ = wire::SoundResampler::create(format.channels, format.rate);
  return resampler_.has_value();
}

void SoundPacketizer::process_captured_samples(std::span<const float> samples) {
  resampler_->downmix_and_resample_capture(samples, samples_);
  std::span<const std::int16_t> rest = samples_;
  while (rest.size() >= wire::sound_packet_samples) {
    const auto chunk = rest.first(wire::sound_packet_samples);
    rest = rest.subspan(chunk.size());
    // Skipped before encoding, so silence leaves the encoder's state as it was.
    if (wire::pcm_chunk_is_silent(chunk)) continue;
    if (const auto packet = wire::encode_sound_packet(encoder_, chunk)) packets_.try_send(*packet);
  }
  // Comes last because `rest` looks into this buffer. What is short of a packet moves to the
  // front, and the next samples complete it.
  samples_.erase(samples_.begin(), samples_.end() - static_cast<std::ptrdiff_t>(rest.size()));
}

// Up to 32 packets may wait, about 1.3 s at 40 ms each.
async::Awaitable<AudioCapture> start_microphone_capture(std::shared_ptr<platform::Seat> seat) {
  return start_capture(std::move(seat), &SoundDevices::open_microphone, 3s, 32);
}

async::Awaitable<AudioCapture> start_system_sound_capture(std::shared_ptr<platform::Seat> seat) {
  return start_capture(std::move(seat), &SoundDevices::open_own_sound, 5s, 50);
}

}  // namespace zelto::features
