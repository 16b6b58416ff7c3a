/*
 * Assigns incoming RTP packets to streams by ssrc, and streams to the sections that were agreed
 * on. Each packet is first counted in its stream's reception statistics; a repair is then turned
 * back into the packet it replaces, and both ways end in `deliver`, where the arrival log refuses
 * copies. The same logs later tell which numbers to ask for again.
 */
#include "rtc/rtp/incoming_streams.hpp"

#include <algorithm>
#include <utility>

namespace zelto::rtc {
namespace {

/// Enough for every browser; each stream costs memory, and the peer chooses their number.
constexpr std::size_t max_streams = max_report_blocks;

}  // namespace

IncomingStreams::IncomingStreams(std::vector<RtpSection> sections, std::size_t nack_history)
    : nack_history_(nack_history) {
  for (RtpSection& agreed : sections) {
    Section& section = sections_.emplace_back();
    for (const Codec& codec : agreed.receive_codecs) {
      // Payload types have seven bits, so the mask keeps the index below 128.
      section.payloads[codec.payload_type & 0x7f] = {codec.clock_rate, codec.repaired_payload_type(),
                                                     codec.has_feedback("nack")};
    }
    // Moved last, since the loop above still reads its codecs.
    section.agreed = std::move(agreed);
  }
}

std::optional<PacketReceived> IncomingStreams::on_packet(Instant now, const RtpView& packet) {
  Stream* const stream = find_or_add(packet);
  if (stream == nullptr) return std::nullopt;
  Section& section = sections_[stream->section];
  const Payload& payload = section.payloads[packet.payload_type];
  // A clock rate of 0 marks a payload type that was not agreed on for this section.
  if (payload.clock_rate == 0) return std::nullopt;
  // Repairs count here under their own ssrc and numbers. The packet restored from one is not
  // counted again for the stream it belongs to.
  stream->reception.on_packet(now, packet, payload.clock_rate);
  if (payload.repaired_type) {
    RtpHeader header = packet;
    header.payload_type = *payload.repaired_type;
    return on_repair(*stream, header, packet.payload);
  }
  // Only packets that are no repairs set this, because `on_repair` falls back on it when the
  // description doesn't say which stream is repaired.
  section.latest_ssrc = packet.ssrc;
  return deliver(*stream, packet, packet.payload);
}

/// A repaired packet begins with the number that it had in its own stream. Without one it only fills the line.
std::optional<PacketReceived> IncomingStreams::on_repair(const Stream& repairs, const RtpHeader& header,
                                                         BytesView payload) {
  ByteReader in(payload);
  const auto sequence = in.u16();
  const auto ssrc = repairs.repaired_ssrc ? repairs.repaired_ssrc : sections_[repairs.section].latest_ssrc;
  if (!sequence || !ssrc) return std::nullopt;
  Stream* repaired = find(*ssrc);
  // The repair may be the first sign of its stream, if everything sent there so far was lost.
  if (repaired == nullptr) repaired = add(*ssrc, repairs.section);
  if (repaired == nullptr) return std::nullopt;
  // The timestamp stays that of the repair. A payload beginning with 00 2a becomes packet 42 of
  // the repaired stream, and the rest is its contents.
  RtpHeader original = header;
  original.ssrc = *ssrc;
  original.sequence = *sequence;
  return deliver(*repaired, original, in.rest());
}

std::optional<PacketReceived> IncomingStreams::deliver(Stream& stream, const RtpHeader& header, BytesView payload) {
  // A late packet and its repair may both arrive; whichever is second ends here.
  if (!stream.log.add(header.sequence)) return std::nullopt;
  // For a repair, the header already holds the repaired payload type, so this finds the codec of
  // the media itself.
  stream.has_nack = sections_[stream.section].payloads[header.payload_type].has_nack;
  return PacketReceived{stream.section, {header, Bytes(payload.begin(), payload.end())}};
}

void IncomingStreams::on_sender_report(Instant now, const SenderReport& report) {
  // Reports on unknown streams are ignored; they don't create one.
  if (Stream* const stream = find(report.ssrc)) stream->reception.on_sender_report(now, report.info);
}

IncomingStreams::Stream* IncomingStreams::find(std::uint32_t ssrc) {
  const auto found = std::ranges::find(streams_, ssrc, &Stream::ssrc);
  return found == streams_.end() ? nullptr : &*found;
}

IncomingStreams::Stream* IncomingStreams::find_or_add(const RtpView& packet) {
  if (Stream* const known = find(packet.ssrc)) return known;
  const auto section = section_of(packet);
  return section ? add(packet.ssrc, *section) : nullptr;
}

IncomingStreams::Stream* IncomingStreams::add(std::uint32_t ssrc, std::size_t section) {
  if (streams_.size() == max_streams) return nullptr;
  Stream& stream = streams_.emplace_back(Stream{ssrc, section, std::nullopt, ArrivalLog(nack_history_)});
  const auto& announced = sections_[section].agreed.announced_streams;
  const auto found = std::ranges::find(announced, ssrc, &AnnouncedStream::ssrc);
  // For a stream of repairs this names the stream that they belong to, which `on_repair` prefers
  // to its fallback.
  if (found != announced.end()) stream.repaired_ssrc = found->repaired_ssrc;
  return &stream;
}

/// By what the description announced, else by the line's name in the packet, else by a payload type that only one line
/// has.
std::optional<std::size_t> IncomingStreams::section_of(const RtpView& packet) const {
  std::vector<std::size_t> by_payload;
  for (std::size_t i = 0; i < sections_.size(); ++i) {
    const RtpSection& agreed = sections_[i].agreed;
    if (!agreed.receives) continue;
    const auto& announced = agreed.announced_streams;
    if (std::ranges::find(announced, packet.ssrc, &AnnouncedStream::ssrc) != announced.end()) return i;
    // An empty value never matches, not even a section whose own mid is empty.
    const BytesView mid = packet.extension(agreed.mid_extension);
    if (!mid.empty() && as_text(mid) == agreed.mid) return i;
    if (sections_[i].payloads[packet.payload_type].clock_rate != 0) by_payload.push_back(i);
  }
  // Reached only when no section matched by ssrc or mid. If two sections both use payload type 96,
  // the choice would be a guess, so the packet is dropped.
  return by_payload.size() == 1 ? std::optional(by_payload[0]) : std::nullopt;
}

std::optional<std::uint16_t> IncomingStreams::transport_sequence(const RtpView& packet) const {
  // The extension's number is agreed per section, and the section of this packet need not be
  // known, so the first one that yields two bytes decides.
  for (const Section& section : sections_) {
    ByteReader value(packet.extension(section.agreed.transport_sequence_extension));
    if (const auto sequence = value.u16()) return sequence;
  }
  return std::nullopt;
}

std::optional<std::uint32_t> IncomingStreams::latest_ssrc(std::size_t section) const {
  return section < sections_.size() ? sections_[section].latest_ssrc : std::nullopt;
}

bool IncomingStreams::is_complete() const {
  // Gaps matter only in streams whose codec has "nack"; for the others nobody will be asked.
  // Without streams the answer is true.
  return std::ranges::all_of(streams_,
                             [](const Stream& stream) { return !stream.has_nack || stream.log.is_complete(); });
}

bool IncomingStreams::has_new_gap() const {
  return std::ranges::any_of(streams_,
                             [](const Stream& stream) { return stream.has_nack && stream.log.has_new_gap(); });
}

std::vector<IncomingStreams::Missing> IncomingStreams::take_missing(bool only_new) {
  std::vector<Missing> all;
  for (Stream& stream : streams_) {
    if (!stream.has_nack || !(only_new ? stream.log.has_new_gap() : !stream.log.is_complete())) continue;
    // This also counts the requests, so numbers taken here should really be sent: each one has
    // only ten tries.
    stream.log.take_requests(all.emplace_back(Missing{stream.ssrc, {}}).numbers, only_new);
  }
  return all;
}

// Gives one block per stream, those of repairs included. As `add` stops at `max_streams`, there
// are never more than `max_report_blocks`.
std::vector<ReportBlock> IncomingStreams::report(Instant now) {
  std::vector<ReportBlock> blocks;
  blocks.reserve(streams_.size());
  for (Stream& stream : streams_) blocks.push_back(stream.reception.report(now, stream.ssrc));
  return blocks;
}

}  // namespace zelto::rtc
