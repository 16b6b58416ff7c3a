#pragma once

#include <cstdint>
#include <optional>

#include "base/bytes.hpp"
#include "base/clock.hpp"

namespace zelto::wire {

/// What a viewer tells the host about the video that it received since its previous report.
struct VideoReport {
  /// Only the second version carries `elapsed_ms`.
  bool version2 = false;
  /// Since the viewer began to receive; starts again after 2^32.
  std::uint32_t elapsed_ms = 0;
  Duration since_newest_packet{};
  Duration since_previous_report{};
  /// With the 12 bytes of each packet's header.
  std::uint32_t received_bytes = 0;
  std::uint16_t highest_sequence = 0;
  bool operator==(const VideoReport&) const = default;
};

Bytes build_video_report_record(const VideoReport& report);

/// Nothing for any other control record.
std::optional<VideoReport> parse_video_report_record(BytesView record);

/// Counts the received packets of one viewer and decides when its next report is due.
class VideoReportState {
public:
  explicit VideoReportState(Instant start) : start_(start), previous_report_(start) {}

  void on_packet(Instant now, std::uint16_t sequence, std::size_t payload_size);

  /// The report that is due now, if one is. Its figures start again from there.
  std::optional<VideoReport> next_video_report(Instant now, bool version2);
  /// When the next one will be due, if no packet arrives until then; nothing before the first packet.
  std::optional<Instant> deadline() const;

private:
  struct Newest {
    std::uint16_t sequence;
    Instant arrival;
  };

  bool has_news() const { return received_bytes_ != 0 || reported_sequence_ != newest_->sequence; }

  Instant start_;
  Instant previous_report_;
  std::optional<Newest> newest_;
  std::optional<std::uint16_t> reported_sequence_;
  std::uint32_t received_bytes_ = 0;
};

}  // namespace zelto::wire
