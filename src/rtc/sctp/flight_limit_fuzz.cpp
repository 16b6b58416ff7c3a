#include "rtc/sctp/flight_limit.hpp"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  // One packet with a single chunk of data, number 5, has left.
  constexpr std::uint8_t sent[] = {0,  0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 3, 0,
                                   17, 0, 0, 0, 5, 0, 0, 0, 0, 0, 0, 0, 0, 1};
  zelto::rtc::FlightLimit limit;
  const zelto::Instant now = zelto::SteadyClock::now();
  if (limit.on_sent(now, sent) != 1) __builtin_trap();
  limit.on_received(now, {data, size});
  if (!limit.has_room()) __builtin_trap();
  return 0;
}
