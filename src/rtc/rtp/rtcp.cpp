/*
 * Reads and writes RTCP packets. A reader cuts a datagram into packets and strips their padding,
 * and the `read_` functions decode one body each. They check the packet's type first, except
 * `read_media_source`, which leaves that to its caller. Lists end at the last whole entry instead
 * of failing. The `write_` functions append to `out`, so calls in a row build one datagram of
 * several packets.
 */
#include "rtc/rtp/rtcp.hpp"

#include "rtc/rtp/serial.hpp"

namespace zelto::rtc {
namespace {

// A sender's report has an 8-byte time and three 4-byte fields between its SSRC and the blocks; a
// receiver's report has nothing there.
std::size_t sender_info_size(const RtcpPacket& packet) {
  return packet.type == RtcpType::sender_report ? 20 : 0;
}

}  // namespace

std::optional<RtcpPacket> RtcpReader::next() {
  const auto flags = in_.u8();
  const auto type = in_.u8();
  const auto words = in_.u16();
  if (!words || (*flags & 0xc0) != 0x80) return std::nullopt;
  // The length leaves out the header's own word, so 0 is a packet with an empty body.
  auto body = in_.take(std::size_t{4} * *words);
  if (!body) return std::nullopt;
  if ((*flags & 0x20) != 0) {
    // The last byte counts the padding including itself, as in RTP.
    const std::size_t padding = body->empty() ? 0 : body->back();
    if (padding == 0 || padding > body->size()) return std::nullopt;
    body = body->first(body->size() - padding);
  }
  // The type is not checked here: values that the enumeration does not name come out too, and the
  // caller has to pass over them.
  return RtcpPacket{static_cast<RtcpType>(*type), static_cast<std::uint8_t>(*flags & 0x1f), *body};
}

std::optional<SenderReport> read_sender_report(const RtcpPacket& packet) {
  if (packet.type != RtcpType::sender_report) return std::nullopt;
  ByteReader in(packet.body);
  const auto ssrc = in.u32();
  const auto ntp_time = in.u64();
  const auto rtp_time = in.u32();
  const auto packets = in.u32();
  const auto payload_bytes = in.u32();
  // A time that cannot be read leaves fewer than 8 bytes, too few for the three fields behind it,
  // so the last field vouches for all.
  if (!payload_bytes) return std::nullopt;
  return SenderReport{*ssrc, {*ntp_time, *rtp_time, *packets, *payload_bytes}};
}

std::vector<ReportBlock> read_report_blocks(const RtcpPacket& packet) {
  std::vector<ReportBlock> blocks;
  if (packet.type != RtcpType::sender_report && packet.type != RtcpType::receiver_report) return blocks;
  ByteReader in(packet.body);
  if (!in.take(4 + sender_info_size(packet))) return blocks;
  // Both the stated count and the bytes limit the loop; 24 bytes are one block, which is why the
  // reads inside need no check.
  for (int i = 0; i < packet.format && in.remaining() >= 24; ++i) {
    ReportBlock block;
    block.ssrc = *in.u32();
    const std::uint32_t losses = *in.u32();
    block.fraction_lost = static_cast<std::uint8_t>(losses >> 24);
    // Shifting up drops the fraction and shifting back spreads the sign of the 24-bit number:
    // 0xffffff becomes -1.
    block.lost = static_cast<std::int32_t>(losses << 8) >> 8;
    block.highest_sequence = *in.u32();
    block.jitter = *in.u32();
    block.last_sender_report = *in.u32();
    block.delay_since = *in.u32();
    blocks.push_back(block);
  }
  return blocks;
}

std::optional<std::uint32_t> read_media_source(const RtcpPacket& packet) {
  ByteReader in(packet.body);
  // The first four bytes are the SSRC of the feedback's sender.
  return in.take(4) ? in.u32() : std::nullopt;
}

std::vector<std::uint16_t> read_nack(const RtcpPacket& packet) {
  std::vector<std::uint16_t> numbers;
  ByteReader in(packet.body);
  // The 8 bytes are the SSRCs of the sender and of the stream asked about.
  if (packet.type != RtcpType::transport_feedback || packet.format != rtcp_format::nack || !in.take(8)) return numbers;
  while (in.remaining() >= 4) {
    const std::uint16_t first = *in.u16();
    const std::uint16_t following = *in.u16();
    numbers.push_back(first);
    // Bit 0 stands for the number right after `first`: 100 with 0x0005 asks for 100, 101 and 103.
    // The cast lets numbers run on from 65,535 to 0.
    for (int i = 0; i < 16; ++i) {
      if ((following >> i & 1) != 0) numbers.push_back(static_cast<std::uint16_t>(first + 1 + i));
    }
  }
  return numbers;
}

std::vector<FullPictureRequest> read_full_picture_requests(const RtcpPacket& packet) {
  std::vector<FullPictureRequest> requests;
  ByteReader in(packet.body);
  if (packet.type != RtcpType::payload_feedback || packet.format != rtcp_format::full_picture || !in.take(8)) {
    return requests;
  }
  // Each entry names its own stream, so the media source skipped above does not matter.
  while (in.remaining() >= 8) {
    const std::uint32_t ssrc = *in.u32();
    const std::uint8_t command = *in.u8();
    (void)in.take(3);
    requests.push_back({ssrc, command});
  }
  return requests;
}

void write_sender_report(Bytes& out, std::uint32_t ssrc, const SenderInfo& info) {
  write_rtcp(out, RtcpType::sender_report, 0, [&](auto& body) {
    body.u32(ssrc).u64(info.ntp_time).u32(info.rtp_time).u32(info.packets).u32(info.payload_bytes);
  });
}

void write_receiver_report(Bytes& out, std::uint32_t ssrc, std::span<const ReportBlock> blocks) {
  // The count has five bits in the header. Blocks beyond 31 are dropped silently, so a caller with
  // more has to write several reports.
  blocks = blocks.first(std::min(blocks.size(), max_report_blocks));
  write_rtcp(out, RtcpType::receiver_report, static_cast<std::uint8_t>(blocks.size()), [&](auto& body) {
    body.u32(ssrc);
    for (const ReportBlock& block : blocks) {
      // The cut to 24 bits keeps a negative loss from spilling into the fraction above it.
      body.u32(block.ssrc)
          .u32(std::uint32_t{block.fraction_lost} << 24 | (static_cast<std::uint32_t>(block.lost) & 0xffffff))
          .u32(block.highest_sequence)
          .u32(block.jitter)
          .u32(block.last_sender_report)
          .u32(block.delay_since);
    }
  });
}

void write_source_name(Bytes& out, std::uint32_t ssrc, std::string_view cname) {
  constexpr std::uint8_t cname_item = 1;
  // The size has to fit one byte.
  cname = cname.substr(0, 255);
  write_rtcp(out, RtcpType::source_description, 1, [&](auto& body) {
    // The zero ends the list of items and is needed even where the text already fills whole words.
    body.u32(ssrc).u8(cname_item).u8(static_cast<std::uint8_t>(cname.size())).text(cname).u8(0);
  });
}

void write_nack(Bytes& out, std::uint32_t ssrc, std::uint32_t media_source, std::span<const std::uint16_t> numbers) {
  write_rtcp(out, RtcpType::transport_feedback, rtcp_format::nack, [&](auto& body) {
    body.u32(ssrc).u32(media_source);
    for (std::size_t i = 0; i < numbers.size();) {
      const std::uint16_t first = numbers[i++];
      std::uint16_t following = 0;
      for (; i < numbers.size(); ++i) {
        const int gap = serial_distance(first, numbers[i]);
        // A number out of reach opens the next entry: 100, 101, 103, 117 become 100 with 0x0005
        // and then 117, which is 17 away. A duplicate or a step back does the same, so nothing is
        // lost but room.
        if (gap < 1 || gap > 16) break;
        following = static_cast<std::uint16_t>(following | 1 << (gap - 1));
      }
      body.u16(first).u16(following);
    }
  });
}

void write_picture_loss(Bytes& out, std::uint32_t ssrc, std::uint32_t media_source) {
  write_rtcp(out, RtcpType::payload_feedback, rtcp_format::picture_loss,
             [&](auto& body) { body.u32(ssrc).u32(media_source); });
}

}  // namespace zelto::rtc
