#pragma once

#include <cstdint>
#include <optional>

#include "base/clock.hpp"
#include "rtc/rtp/packet.hpp"
#include "rtc/rtp/rtcp.hpp"
#include "rtc/rtp/serial.hpp"

namespace zelto::rtc {

/// Measures one incoming stream for the reports to its sender.
class Reception {
public:
  void on_packet(Instant now, const RtpHeader& header, std::uint32_t clock_rate);
  void on_sender_report(Instant now, const SenderInfo& info);

  /// Covers the time since the last call.
  ReportBlock report(Instant now, std::uint32_t ssrc);

private:
  struct Count {
    std::int64_t expected = 0;
    std::int64_t received = 0;
  };

  SerialExtender extender_;
  std::int64_t first_ = -1;
  std::int64_t highest_ = -1;
  std::int64_t received_ = 0;
  Count reported_;
  std::optional<std::int64_t> transit_;  // arrival minus timestamp, in ticks
  double jitter_ = 0;
  std::uint32_t last_sender_report_ = 0;
  Instant last_sender_report_came_;
};

}  // namespace zelto::rtc
