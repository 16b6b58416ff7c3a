/*
 * Hands a writer's packets to the queue of the shared track and rings its doorbell after each.
 */
#include "rtc/track_sender.hpp"

#include "rtc/outgoing_track.hpp"

namespace zelto::rtc {

std::vector<Codec> TrackSender::codecs() const {
  const std::lock_guard lock(track_->mutex);
  return track_->codecs;
}

async::Awaitable<std::optional<std::uint16_t>> TrackSender::send(RtpPacket packet) {
  // Keeps the track alive across the wait below.
  const auto track = track_;
  if (!track->is_live) co_return std::nullopt;
  if (track->sender.try_send(std::move(packet)) != async::Sent::yes &&
      !co_await track->sender.send(std::move(packet))) {
    co_return std::nullopt;
  }
  track->doorbell->ring();
  // Counts queued packets only, so a failed send uses up no number.
  co_return track->next_sequence++;
}

async::Notifier& TrackSender::key_frame_wanted() {
  return track_->key_frame_wanted;
}

}  // namespace zelto::rtc
