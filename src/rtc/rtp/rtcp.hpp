#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "base/bytes.hpp"

namespace zelto::rtc {

enum class RtcpType : std::uint8_t {
  sender_report = 200,
  receiver_report = 201,
  source_description = 202,
  transport_feedback = 205,
  payload_feedback = 206,
};

/// What feedback packets carry where reports carry their number of blocks.
namespace rtcp_format {
constexpr std::uint8_t nack = 1;            // of the transport
constexpr std::uint8_t arrival_times = 15;  // of the transport
constexpr std::uint8_t picture_loss = 1;    // of the payload
constexpr std::uint8_t full_picture = 4;    // of the payload
}  // namespace rtcp_format

/// One packet out of an RTCP datagram, which may hold several.
struct RtcpPacket {
  RtcpType type{};
  std::uint8_t format = 0;
  BytesView body;  // behind the common header, without padding
};

/// Walks the packets of a datagram and ends at the first malformed one.
class RtcpReader {
public:
  explicit RtcpReader(BytesView datagram) : in_(datagram) {}
  std::optional<RtcpPacket> next();

private:
  ByteReader in_;
};

/// What a sender says about its stream.
struct SenderInfo {
  std::uint64_t ntp_time = 0;  // seconds in the upper half
  std::uint32_t rtp_time = 0;  // the same instant on the stream's own clock
  std::uint32_t packets = 0;
  std::uint32_t payload_bytes = 0;

  friend bool operator==(const SenderInfo&, const SenderInfo&) = default;
};

/// What a receiver says about a stream.
struct ReportBlock {
  std::uint32_t ssrc = 0;
  std::uint8_t fraction_lost = 0;        // since the last report, in 256ths
  std::int32_t lost = 0;                 // in all; negative when duplicates prevail
  std::uint32_t highest_sequence = 0;    // with the number of rounds in its upper half
  std::uint32_t jitter = 0;              // in ticks of the stream's clock
  std::uint32_t last_sender_report = 0;  // the middle of its NTP time; 0: none came
  std::uint32_t delay_since = 0;         // since that report, in 65,536ths of a second

  friend bool operator==(const ReportBlock&, const ReportBlock&) = default;
};

struct SenderReport {
  std::uint32_t ssrc;
  SenderInfo info;
};

/// Most blocks that one report can hold.
constexpr std::size_t max_report_blocks = 31;

std::optional<SenderReport> read_sender_report(const RtcpPacket& packet);
/// The blocks of a sender's or receiver's report.
std::vector<ReportBlock> read_report_blocks(const RtcpPacket& packet);

/// The stream that a feedback packet is about.
std::optional<std::uint32_t> read_media_source(const RtcpPacket& packet);
/// The packet numbers that a NACK asks for.
std::vector<std::uint16_t> read_nack(const RtcpPacket& packet);

struct FullPictureRequest {
  std::uint32_t ssrc;
  std::uint8_t command;  // a repeated request repeats its number
};
std::vector<FullPictureRequest> read_full_picture_requests(const RtcpPacket& packet);

void write_sender_report(Bytes& out, std::uint32_t ssrc, const SenderInfo& info);
void write_receiver_report(Bytes& out, std::uint32_t ssrc, std::span<const ReportBlock> blocks);
void write_source_name(Bytes& out, std::uint32_t ssrc, std::string_view cname);
/// `numbers` in ascending order, as they were sent.
void write_nack(Bytes& out, std::uint32_t ssrc, std::uint32_t media_source, std::span<const std::uint16_t> numbers);
void write_picture_loss(Bytes& out, std::uint32_t ssrc, std::uint32_t media_source);

/// Appends one RTCP packet; `write_body(ByteWriter<Bytes>&)` fills it, padding to whole words is added.
template <class WriteBody>
void write_rtcp(Bytes& out, RtcpType type, std::uint8_t format, WriteBody&& write_body) {
  const std::size_t start = out.size();
  ByteWriter writer(out);
  writer.u8(static_cast<std::uint8_t>(0x80 | format)).u8(static_cast<std::uint8_t>(type)).u16(0);
  write_body(writer);
  while ((out.size() - start) % 4 != 0) out.push_back(0);
  const std::size_t words = (out.size() - start) / 4 - 1;
  out[start + 2] = static_cast<std::uint8_t>(words >> 8);
  out[start + 3] = static_cast<std::uint8_t>(words);
}

}  // namespace zelto::rtc
