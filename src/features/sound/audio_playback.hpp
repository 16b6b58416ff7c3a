#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <span>
#include <string_view>

#include "platform/seat.hpp"
#include "session/connection/live_connection.hpp"

namespace zelto::features {

/// Plays sound packets as they come. It waits for some before it begins, so that one that is late makes one gap and not
/// a crackle.
class SoundRingBuffer : public platform::SoundPlayer {
public:
  /// What is no packet changes nothing.
  void queue_voice_frame_for_playback(BytesView packet);

  bool begin(const platform::SoundFormat& format) override;
  void play(std::span<float> samples) override;

private:
  float next_playback_sample();
  void take_sample();
  void drop_what_is_late();

  std::mutex mutex_;
  std::deque<std::int16_t> samples_;
  std::size_t least_waiting_ = 0;  // when one of the last packets came
  int packets_ = 0;                // since that was looked at
  std::uint16_t channels_ = 1;
  double phase_ = 1;
  double step_ = 0;
  float current_ = 0;
  bool is_playing_ = false;
};

/// Loudspeakers that play until this goes.
class AudioPlayback {
public:
  AudioPlayback() = default;
  AudioPlayback(std::weak_ptr<SoundRingBuffer> ring, platform::SoundDevices::Open device)
      : ring_(std::move(ring)), device_(std::move(device)) {}

  /// False when there are no loudspeakers, or none any more.
  bool play(BytesView packet) const;

private:
  std::weak_ptr<SoundRingBuffer> ring_;  // the device has it
  platform::SoundDevices::Open device_;
};

/// Takes its time where there is none, so that nobody asks for one without end.
async::Awaitable<AudioPlayback> start_audio_playback(std::shared_ptr<platform::Seat> seat);

/// The sound packets that come under this prefix. The oldest give way when nobody takes them.
async::QueueReceiver<SecretBytes> sound_packets(const session::LiveConnection& connection, std::string_view prefix);

}  // namespace zelto::features
