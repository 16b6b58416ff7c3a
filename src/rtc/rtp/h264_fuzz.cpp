#include <algorithm>
#include <cstdlib>

#include "rtc/rtp/h264_depacketizer.hpp"
#include "rtc/rtp/h264_payloader.hpp"

using namespace zelto;
using namespace zelto::rtc;

/// Any bytes as payloads, each behind one byte of its length; and what comes out of them, or any bytes as a picture,
/// has to survive its way.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  H264Depacketizer depacketizer;
  ByteReader in({data, size});
  while (const auto length = in.u8()) {
    depacketizer.push(in.take(std::min<std::size_t>(*length, in.remaining())).value());
  }
  (void)depacketizer.take();

  const auto travel = [](BytesView picture) {
    H264Depacketizer receiver;
    for (const RtpPacket& packet : H264Payloader(0).packetize(picture, 102, {})) {
      if (packet.payload.size() > H264Payloader::max_payload || !receiver.push(packet.payload)) std::abort();
    }
    return receiver.take();
  };
  const SecretBytes once = travel({data, size});
  if (travel(once) != once) std::abort();
  return 0;
}
