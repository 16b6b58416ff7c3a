#include "rtc/sctp/announcement.hpp"

#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const zelto::BytesView message(data, size);
  const auto settings = zelto::rtc::read_announcement(message);
  // What was understood is written again as it was, except for a limit that an unlimited channel does not use.
  if (settings && zelto::rtc::write_announcement(*settings).size() != size) std::abort();
  return 0;
}
