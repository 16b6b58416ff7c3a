/*
 * Plays received sound packets on the loudspeakers. Packets are decoded into a queue of samples on
 * one side, and the device pulls them out at its own rate on the other, with a mutex between the
 * two. The device owns the ring, and `AudioPlayback` just looks at it, so playing tells when the
 * device has let it go.
 */
#include "features/sound/audio_playback.hpp"

#include <algorithm>
#include <chrono>

#include "async/blocking.hpp"
#include "wire/sound_packet.hpp"

namespace zelto::features {
namespace {

constexpr std::size_t samples_to_begin = 2880;
constexpr std::size_t most_samples = wire::sound_sample_rate;
constexpr int packets_between_looks = 50;  // two seconds
constexpr std::size_t most_waiting_packets = 8;
constexpr Duration between_tries = std::chrono::seconds(5);

}  // namespace

void SoundRingBuffer::queue_voice_frame_for_playback(BytesView packet) {
  const auto samples = wire::decode_sound_packet(packet);
  if (!samples) return;
  const std::lock_guard lock(mutex_);
  // More than a second is waiting: all of it goes, and this packet starts afresh.
  if (samples_.size() > most_samples) samples_.clear();
  drop_what_is_late();
  samples_.insert(samples_.end(), samples->begin(), samples->end());
}

/// After a moment without any sound much comes at once. What is never needed then would keep all that follows late.
void SoundRingBuffer::drop_what_is_late() {
  least_waiting_ = packets_ == 0 ? samples_.size() : std::min(least_waiting_, samples_.size());
  if (++packets_ < packets_between_looks) return;
  packets_ = 0;
  if (least_waiting_ <= samples_to_begin) return;
  // If 5'000 samples were the least that waited during 50 packets, 2'120 go from the front, and
  // 2'880 remain as a reserve.
  samples_.erase(samples_.begin(), samples_.begin() + static_cast<std::ptrdiff_t>(least_waiting_ - samples_to_begin));
}

bool SoundRingBuffer::begin(const platform::SoundFormat& format) {
  channels_ = format.channels;
  step_ = static_cast<double>(wire::sound_sample_rate) / format.rate;
  return true;
}

void SoundRingBuffer::play(std::span<float> samples) {
  const std::lock_guard lock(mutex_);
  for (; !samples.empty(); samples = samples.subspan(channels_)) {
    std::ranges::fill(samples.first(channels_), next_playback_sample());
  }
}

// The phase starts at 1, so the first call takes a sample. For a device at twice the wire's rate
// the step is 0.5, and each sample is given twice.
float SoundRingBuffer::next_playback_sample() {
  for (; phase_ >= 1; phase_ -= 1) take_sample();
  phase_ += step_;
  return current_;
}

// Begins once 2'880 samples wait and then plays down to the last. When it runs dry, it is silent
// until as many are there again.
void SoundRingBuffer::take_sample() {
  is_playing_ = samples_.size() >= (is_playing_ ? 1 : samples_to_begin);
  current_ = is_playing_ ? static_cast<float>(samples_.front()) / 32'768 : 0;
  if (is_playing_) samples_.pop_front();
}

bool AudioPlayback::play(BytesView packet) const {
  const auto ring = ring_.lock();
  if (ring) ring->queue_voice_frame_for_playback(packet);
  return ring != nullptr;
}

async::Awaitable<AudioPlayback> start_audio_playback(std::shared_ptr<platform::Seat> seat) {
  auto ring = std::make_shared<SoundRingBuffer>();
  // Taken before the ring is moved to the device, which is to be its owner.
  const std::weak_ptr playing = ring;
  auto device = co_await async::blocking([seat, ring = std::move(ring)]() mutable {
    return seat->sound().open_loudspeakers(std::move(ring), std::chrono::seconds(5));
  });
  if (!device) co_await async::sleep_for(between_tries);
  co_return AudioPlayback(playing, std::move(device));
}

async::QueueReceiver<SecretBytes> sound_packets(const session::LiveConnection& connection, std::string_view prefix) {
  auto [sender, packets] = async::make_queue<SecretBytes>(most_waiting_packets);
  // The handler keeps a view of the prefix, so the text behind it must live as long as the
  // handler.
  connection.records->on(prefix, [sender = std::move(sender), prefix](BytesView record) {
    sender.send_over_oldest(SecretBytes(record.begin() + static_cast<std::ptrdiff_t>(prefix.size()), record.end()));
  });
  return std::move(packets);
}

}  // namespace zelto::features
