#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <vector>

#include "async/notifier.hpp"
#include "async/queue.hpp"
#include "rtc/doorbell.hpp"
#include "rtc/rtp/codec.hpp"
#include "rtc/rtp/packet.hpp"

namespace zelto::rtc {

/// What the sender of a track and its connection share.
struct OutgoingTrack {
  static constexpr std::size_t capacity = 1024;  // packets

  OutgoingTrack(std::uint32_t ssrc, std::shared_ptr<Doorbell> doorbell) : ssrc(ssrc), doorbell(std::move(doorbell)) {
    auto ends = async::make_queue<RtpPacket>(capacity);
    sender = std::move(ends.sender);
    receiver = std::move(ends.receiver);
  }

  const std::uint32_t ssrc;
  const std::shared_ptr<Doorbell> doorbell;

  std::mutex mutex;
  std::vector<Codec> codecs;  // behind the lock

  async::QueueSender<RtpPacket> sender;
  async::QueueReceiver<RtpPacket> receiver;
  std::atomic<bool> is_live = false;
  std::uint16_t next_sequence = 0;  // the writer's, once the track is live
  async::Notifier key_frame_wanted;
};

}  // namespace zelto::rtc
