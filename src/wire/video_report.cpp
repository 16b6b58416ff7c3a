/*
 * Encodes, decodes and times the report that a viewer sends about received video. Each packet adds
 * to a byte count and may move the newest sequence. Once the deadline passes, next_video_report
 * copies these figures into a VideoReport, clears the count and opens a new interval. The build
 * and parse functions turn that value into a record and back, and the label in front settles which
 * of two lengths is valid.
 */
#include "wire/video_report.hpp"

#include <algorithm>
#include <chrono>
#include <limits>
#include <string_view>

namespace zelto::wire {
namespace {

using std::chrono::milliseconds;

constexpr std::string_view label_v1 = "zelto-video-report-v1";
constexpr std::string_view label_v2 = "zelto-video-report-v2";
// The label takes 21 bytes and the fields 2 + 2 + 2 + 4; the second version adds 4 more.
constexpr std::size_t size_v1 = 31;
constexpr std::size_t size_v2 = 35;

constexpr std::size_t rtp_header_size = 12;
constexpr Duration interval_with_news = milliseconds(100);
constexpr Duration interval_without_news = std::chrono::seconds(1);

std::uint16_t saturated_ms(Duration duration) {
  const auto ms = std::chrono::duration_cast<milliseconds>(duration).count();
  return static_cast<std::uint16_t>(std::clamp<std::int64_t>(ms, 0, 0xffff));
}

/// Sequence numbers start again after 65535: the shorter way round tells which one is newer.
bool is_at_least(std::uint16_t sequence, std::uint16_t highest) {
  // With 0 after 65535 the 16-bit difference is 1, so 0 is newer; with 65534 after 0 it is -2, so
  // 65534 is older.
  return static_cast<std::int16_t>(sequence - highest) >= 0;
}

}  // namespace

Bytes build_video_report_record(const VideoReport& report) {
  Bytes record;
  record.reserve(size_v2);
  ByteWriter out(record);
  out.text(report.version2 ? label_v2 : label_v1)
      .u16(report.highest_sequence)
      .u16(saturated_ms(report.since_newest_packet))
      .u16(saturated_ms(report.since_previous_report))
      .u32(report.received_bytes);
  if (report.version2) out.u32(report.elapsed_ms);
  return record;
}

std::optional<VideoReport> parse_video_report_record(BytesView record) {
  ByteReader in(record);
  const auto label = in.take(label_v1.size());
  if (!label) return std::nullopt;
  VideoReport report;
  report.version2 = as_text(*label) == label_v2;
  if (!report.version2 && as_text(*label) != label_v1) return std::nullopt;
  // The exact length is what allows the reads below to be dereferenced unchecked; it also refuses
  // trailing bytes.
  if (record.size() != (report.version2 ? size_v2 : size_v1)) return std::nullopt;

  report.highest_sequence = *in.u16();
  report.since_newest_packet = milliseconds(*in.u16());
  report.since_previous_report = milliseconds(*in.u16());
  report.received_bytes = *in.u32();
  if (report.version2) report.elapsed_ms = *in.u32();
  return report;
}

void VideoReportState::on_packet(Instant now, std::uint16_t sequence, std::size_t payload_size) {
  constexpr std::size_t most = std::numeric_limits<std::uint32_t>::max();
  received_bytes_ = static_cast<std::uint32_t>(std::min(received_bytes_ + payload_size + rtp_header_size, most));
  // A late packet counts in the bytes but leaves the newest one alone.
  if (!newest_ || is_at_least(sequence, newest_->sequence)) newest_ = Newest{sequence, now};
}

std::optional<Instant> VideoReportState::deadline() const {
  if (!newest_) return std::nullopt;
  // has_news dereferences newest_, so the check above has to come first.
  return previous_report_ + (has_news() ? interval_with_news : interval_without_news);
}

std::optional<VideoReport> VideoReportState::next_video_report(Instant now, bool version2) {
  if (now < deadline().value_or(Instant::max())) return std::nullopt;

  VideoReport report;
  report.version2 = version2;
  if (version2) {
    report.elapsed_ms = static_cast<std::uint32_t>(std::chrono::duration_cast<milliseconds>(now - start_).count());
  }
  // These figures must be taken before the resets below, which overwrite previous_report_ and the
  // byte count.
  report.since_newest_packet = now - newest_->arrival;
  report.since_previous_report = now - previous_report_;
  report.received_bytes = received_bytes_;
  report.highest_sequence = newest_->sequence;

  received_bytes_ = 0;
  reported_sequence_ = newest_->sequence;
  previous_report_ = now;
  return report;
}

}  // namespace zelto::wire
