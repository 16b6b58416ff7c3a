/*
 * Turns arbitrary bytes into packets and sends them through the reorder buffer into the
 * depacketizer, which must survive whatever comes out. Time comes from the input too, so a run can
 * be repeated exactly.
 */
#include "peer/video/h264_depacketizer.hpp"
#include "peer/video/rtp_reorder_buffer.hpp"

using namespace zelto;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  peer::RtpReorderBuffer packets(std::chrono::milliseconds(450));
  peer::H264Depacketizer pictures;
  ByteReader in({data, size});
  Instant now{};
  while (const auto head = in.array<4>()) {
    const auto [sequence, timestamp, pause, length] = *head;
    // 0x85 means 5 ms later and the last packet of a picture.
    now += std::chrono::milliseconds(pause & 0x7f);
    rtc::RtpPacket packet;
    packet.sequence = sequence;
    packet.timestamp = timestamp;
    packet.marker = (pause & 0x80) != 0;
    // Cut to what is left, so take succeeds.
    const BytesView payload = in.take(std::min<std::size_t>(length, in.remaining())).value();
    packet.payload.assign(payload.begin(), payload.end());
    packets.push(now, std::move(packet));
    packets.flush_if_stale(now);
    while (const auto next = packets.take()) {
      const auto picture = pictures.push(now, *next);
      // A picture needs a four-byte start code and something behind it.
      if (picture && *picture && (*picture)->size() < 5) __builtin_trap();
    }
  }
  return 0;
}
