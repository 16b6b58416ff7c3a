/*
 * Writes and reads the RTCP feedback that tells a sender when its packets arrived. The recorder
 * collects arrivals until write sorts them, drops repeats and spreads the rest over as many
 * feedback packets as they need. It remembers where the last report ended, so numbers missing
 * between two reports are reported as well. read_arrival_feedback turns such a packet back into
 * one entry for each number it covers, without a time for those that never came.
 */
#include "rtc/rtp/arrival_feedback.hpp"

#include <algorithm>
#include <limits>

namespace zelto::rtc {
namespace {

constexpr std::int64_t ticks_per_reference = 256;  // the reference time counts 64 ms
constexpr Duration tick = std::chrono::microseconds(250);
constexpr std::size_t max_packets_per_feedback = 180;  // each takes up to six bytes, gaps included
constexpr std::int64_t max_numbers_per_feedback = 8000;
constexpr std::int64_t longest_lateness = 1000;

enum Status : std::uint8_t { not_received = 0, small_delta = 1, large_delta = 2 };

// A clear top bit marks a run; two bits of status and 13 bits of length follow. Twenty small
// deltas give 1 << 13 | 20, which is 0x2014.
std::uint16_t run_chunk(Status status, std::size_t count) {
  return static_cast<std::uint16_t>(status << 13 | count);
}

/// Seven statuses of two bits each.
std::uint16_t vector_chunk(std::span<const Status> statuses) {
  // The two leading ones mark a vector of two-bit statuses and end up on top after seven shifts. A
  // short tail is filled with not_received, which the reader never looks at because it stops at
  // the count.
  int chunk = 0b11;
  for (std::size_t i = 0; i < 7; ++i) chunk = chunk << 2 | (i < statuses.size() ? statuses[i] : not_received);
  return static_cast<std::uint16_t>(chunk);
}

void write_chunks(ByteWriter<Bytes>& out, std::span<const Status> statuses) {
  constexpr std::size_t longest_run = 0x1fff;
  while (!statuses.empty()) {
    const auto run_end = std::ranges::find_if(statuses, [&](Status status) { return status != statuses[0]; });
    const std::size_t run = std::min(static_cast<std::size_t>(run_end - statuses.begin()), longest_run);
    // From seven on, a run covers at least as much as a vector. Ten small deltas and three gaps
    // become a run of ten and a vector with four places of filling.
    if (run >= 7) {
      out.u16(run_chunk(statuses[0], run));
      statuses = statuses.subspan(run);
    } else {
      out.u16(vector_chunk(statuses));
      statuses = statuses.subspan(std::min<std::size_t>(statuses.size(), 7));
    }
  }
}

/// The statuses of `count` packets; nothing when the chunks end too soon.
std::optional<std::vector<std::uint8_t>> read_chunks(ByteReader& in, std::size_t count) {
  std::vector<std::uint8_t> statuses;
  statuses.reserve(count);
  while (statuses.size() < count) {
    const auto chunk = in.u16();
    if (!chunk) return std::nullopt;
    if ((*chunk & 0x8000) == 0) {
      const std::size_t run = std::min<std::size_t>(*chunk & 0x1fff, count - statuses.size());
      // An empty run would bring the loop no further, so it counts as broken input.
      if (run == 0) return std::nullopt;
      statuses.insert(statuses.end(), run, static_cast<std::uint8_t>(*chunk >> 13 & 3));
      continue;
    }
    // A vector holds seven statuses of two bits or fourteen of one. write_chunks makes only the
    // first kind, but another sender may use both.
    const int bits = (*chunk & 0x4000) != 0 ? 2 : 1;
    for (int shift = 14 - bits; shift >= 0 && statuses.size() < count; shift -= bits) {
      statuses.push_back(static_cast<std::uint8_t>(*chunk >> shift & ((1 << bits) - 1)));
    }
  }
  return statuses;
}

}  // namespace

void ArrivalRecorder::on_packet(Instant now, std::uint16_t transport_sequence, std::uint32_t ssrc) {
  const std::int64_t number = extender_.extend(transport_sequence);
  // A packet this late would stretch the next report back to its number. With next_number_ at
  // 5000, 4000 is still taken and 3999 is not.
  if (next_number_ && number < *next_number_ - longest_lateness) return;
  media_source_ = ssrc;
  arrivals_.push_back({number, now.time_since_epoch() / tick});
}

void ArrivalRecorder::write(std::uint32_t ssrc, std::vector<Bytes>& packets) {
  std::ranges::sort(arrivals_);
  // Finds only neighbours, hence the sorting before it.
  const auto repeated = std::ranges::unique(arrivals_, {}, &Arrival::number);
  arrivals_.erase(repeated.begin(), repeated.end());
  for (std::size_t first = 0; first < arrivals_.size();) first = write_packet(ssrc, first, packets.emplace_back());
  arrivals_.clear();
}

/// Reports on the arrivals from `first` on that fit one packet. Returns the first one that doesn't.
std::size_t ArrivalRecorder::write_packet(std::uint32_t ssrc, std::size_t first, Bytes& out) {
  // Numbers that went missing since the last feedback are part of this one.
  const std::int64_t base = std::min(arrivals_[first].number, next_number_.value_or(arrivals_[first].number));
  // Rounded down, so the first delta is small: an arrival at tick 1000 gives reference 3, which is
  // tick 768, and a delta of 232.
  const std::int64_t reference = arrivals_[first].time / ticks_per_reference;

  std::vector<Status> statuses;
  Bytes deltas;
  ByteWriter delta_writer(deltas);
  std::int64_t time = reference * ticks_per_reference;
  std::size_t next = first;
  for (; next < arrivals_.size() && next - first < max_packets_per_feedback; ++next) {
    const auto [number, arrived] = arrivals_[next];
    const std::int64_t delta = arrived - time;
    const bool fits = delta >= std::numeric_limits<std::int16_t>::min() &&
                      delta <= std::numeric_limits<std::int16_t>::max() && number - base < max_numbers_per_feedback;
    // The first arrival is taken even if it lies too far beyond base. Otherwise write would get
    // the same index back and never finish.
    if (!fits && next > first) break;
    const bool is_small = delta >= 0 && delta <= 255;
    // Fills the gap before this number: with base 10 and arrivals 10 and 13, the size goes from 1
    // to 3, and 13 becomes the fourth status.
    statuses.resize(static_cast<std::size_t>(number - base), not_received);
    statuses.push_back(is_small ? small_delta : large_delta);
    if (is_small) {
      delta_writer.u8(static_cast<std::uint8_t>(delta));
    } else {
      delta_writer.u16(static_cast<std::uint16_t>(delta));
    }
    time = arrived;
  }
  // A report on late packets alone must not move the start of the next one back.
  next_number_ = std::max(next_number_.value_or(0), arrivals_[next - 1].number + 1);

  write_rtcp(out, RtcpType::transport_feedback, rtcp_format::arrival_times, [&](auto& body) {
    body.u32(ssrc).u32(media_source_).u16(static_cast<std::uint16_t>(base));
    body.u16(static_cast<std::uint16_t>(statuses.size()));
    body.u32(static_cast<std::uint32_t>((reference & 0xffffff) << 8 | packets_written_++));
    write_chunks(body, statuses);
    body.bytes(deltas);
  });
  return next;
}

std::optional<std::vector<PacketArrival>> read_arrival_feedback(const RtcpPacket& packet) {
  if (packet.type != RtcpType::transport_feedback || packet.format != rtcp_format::arrival_times) return std::nullopt;
  ByteReader in(packet.body);
  // Skips the two SSRCs.
  if (!in.take(8)) return std::nullopt;
  const auto base = in.u16();
  const auto count = in.u16();
  const auto reference = in.u32();
  // Enough for all three fields: if base or count was cut off, too little is left for the
  // reference as well.
  if (!reference) return std::nullopt;
  const auto statuses = read_chunks(in, *count);
  if (!statuses) return std::nullopt;

  std::vector<PacketArrival> arrivals;
  arrivals.reserve(*count);
  std::int64_t time = std::int64_t{*reference >> 8} * ticks_per_reference;
  for (std::size_t i = 0; i < statuses->size(); ++i) {
    // The cast lets numbers wrap: after base 65535 comes 0.
    PacketArrival arrival{static_cast<std::uint16_t>(*base + i), std::nullopt};
    if ((*statuses)[i] == small_delta) {
      const auto delta = in.u8();
      if (!delta) return std::nullopt;
      // Each delta counts from the packet received before it, so the time adds up and lost packets
      // leave it alone.
      arrival.time = (time += *delta) * tick;
    } else if ((*statuses)[i] == large_delta) {
      const auto delta = in.u16();
      if (!delta) return std::nullopt;
      arrival.time = (time += static_cast<std::int16_t>(*delta)) * tick;
    }
    arrivals.push_back(arrival);
  }
  return arrivals;
}

}  // namespace zelto::rtc
