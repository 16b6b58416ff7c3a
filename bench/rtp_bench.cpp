#include <benchmark/benchmark.h>

#include <random>

#include "rtc/rtp/h264_depacketizer.hpp"
#include "rtc/rtp/h264_payloader.hpp"
#include "rtc/rtp/session.hpp"

namespace zelto::rtc {
namespace {

using namespace std::chrono_literals;

/// A picture as an encoder gives it: parameter sets, then one slice of random bytes.
Bytes picture(std::size_t size) {
  Bytes bytes;
  ByteWriter writer(bytes);
  writer.u32(1).u8(0x67).bytes(Bytes(12, 0x42)).u32(1).u8(0x68).bytes(Bytes(4, 0x42)).u32(1).u8(0x65);
  std::minstd_rand random(1);
  while (bytes.size() < size) bytes.push_back(static_cast<std::uint8_t>(random() % 255 + 1));
  return bytes;
}

void packetize(benchmark::State& state) {
  const Bytes unit = picture(static_cast<std::size_t>(state.range(0)));
  H264Payloader payloader;
  for (auto _ : state) benchmark::DoNotOptimize(payloader.packetize(unit, 102, 16ms));
  state.SetBytesProcessed(state.iterations() * state.range(0));
}
BENCHMARK(packetize)->Arg(2'000)->Arg(20'000)->Arg(400'000);

void depacketize(benchmark::State& state) {
  const auto packets = H264Payloader().packetize(picture(static_cast<std::size_t>(state.range(0))), 102, 16ms);
  H264Depacketizer depacketizer;
  for (auto _ : state) {
    for (const RtpPacket& packet : packets) depacketizer.push(packet.payload);
    benchmark::DoNotOptimize(depacketizer.take());
  }
  state.SetBytesProcessed(state.iterations() * state.range(0));
}
BENCHMARK(depacketize)->Arg(2'000)->Arg(20'000)->Arg(400'000);

struct NoProtection : PacketProtection {
  std::optional<std::size_t> protect_rtp(std::span<std::uint8_t>, std::size_t size) override { return size; }
  std::optional<std::size_t> protect_rtcp(std::span<std::uint8_t>, std::size_t size) override { return size; }
  std::optional<std::size_t> unprotect_rtp(std::span<std::uint8_t> packet) override { return packet.size(); }
  std::optional<std::size_t> unprotect_rtcp(std::span<std::uint8_t> packet) override { return packet.size(); }
};

/// One packet from the sender's track to the receiver's, all but encryption and network.
void pass_packet(benchmark::State& state) {
  RtpSection section;
  section.mid = "0";
  section.mid_extension = 1;
  section.receives = true;
  section.receive_codecs = section.send_codecs = {{MediaKind::video, 102, "H264", 90'000, 0, "", {"nack"}}};
  section.send_ssrc = 1000;
  const Interceptors interceptors{100ms, 1s, 1s, 100ms, 512, 1024};
  NoProtection protection;
  RtpSession sender(interceptors, "sender", {section}, protection);
  RtpSession receiver(interceptors, "receiver", {section}, protection);

  RtpPacket packet;
  packet.payload_type = 102;
  packet.payload.resize(H264Payloader::max_payload);
  Bytes arriving;
  Instant now(1s);
  for (auto _ : state) {
    now += 10us;
    sender.send(now, 1000, packet);
    while (const auto datagram = sender.take_datagram()) {
      arriving.assign(datagram->begin(), datagram->end());
      receiver.on_datagram(now, arriving);
    }
    while (auto event = receiver.take_event()) benchmark::DoNotOptimize(event);
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(pass_packet);

}  // namespace
}  // namespace zelto::rtc

BENCHMARK_MAIN();
