/*
 * Runs any bytes through the arrival feedback reader twice: split into RTCP packets, and whole as
 * the body of one feedback packet.
 */
#include "rtc/rtp/arrival_feedback.hpp"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace zelto::rtc;
  RtcpReader reader({data, size});
  while (const auto packet = reader.next()) (void)read_arrival_feedback(*packet);
  (void)read_arrival_feedback({RtcpType::transport_feedback, rtcp_format::arrival_times, {data, size}});
  return 0;
}
