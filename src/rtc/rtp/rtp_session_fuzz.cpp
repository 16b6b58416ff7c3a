/*
 * Feeds arbitrary datagrams to one RtpSession that both receives and sends. The protection lets
 * everything pass unchanged, so the bytes reach the RTP and RTCP parsers as they are. All
 * datagrams of an input go to the same session, so later ones meet the state that earlier ones
 * left behind.
 */
#include "rtc/rtp/session.hpp"

using namespace zelto;
using namespace zelto::rtc;

namespace {

struct NoProtection : PacketProtection {
  std::optional<std::size_t> protect_rtp(std::span<std::uint8_t>, std::size_t size) override { return size; }
  std::optional<std::size_t> protect_rtcp(std::span<std::uint8_t>, std::size_t size) override { return size; }
  std::optional<std::size_t> unprotect_rtp(std::span<std::uint8_t> packet) override { return packet.size(); }
  std::optional<std::size_t> unprotect_rtcp(std::span<std::uint8_t> packet) override { return packet.size(); }
};

RtpSection section() {
  RtpSection section;
  section.mid = "0";
  section.mid_extension = 1;
  section.transport_sequence_extension = 4;
  section.receives = true;
  section.receive_codecs = {{MediaKind::video, 102, "H264", 90'000, 0, "", {"nack"}},
                            {MediaKind::video, 103, "rtx", 90'000, 0, "apt=102"}};
  section.send_ssrc = 0x01020304;
  section.send_codecs = {section.receive_codecs[0]};
  return section;
}

}  // namespace

/// The input is a list of datagrams, each behind one byte of its length and one of the time that passes before it.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace std::chrono_literals;
  NoProtection protection;
  RtpSession session({100ms, 1s, 1s, 100ms, 512, 64}, "fuzz", {section()}, protection);
  Instant now(1s);
  RtpPacket packet;
  packet.payload = {0x41, 0x9a};
  ByteReader in({data, size});
  while (const auto length = in.u8()) {
    // Between 0 and 2.55 s pass, and the clock never goes back.
    now += 10ms * in.u8().value_or(0);
    // A length beyond the end is cut to what remains, so that value() has something to give.
    const BytesView input = in.take(std::min<std::size_t>(*length, in.remaining())).value();
    // The session opens a datagram in place, which the const input does not allow.
    Bytes datagram(input.begin(), input.end());
    session.on_datagram(now, datagram);
    // Keeps a stream going whose packets the input can ask for again.
    session.send(now, 0x01020304, packet);
    session.on_deadline(now);
    while (session.take_datagram()) {
    }
    while (session.take_event()) {
    }
  }
  return 0;
}
