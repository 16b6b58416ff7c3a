#include <algorithm>
#include <cstdlib>

#include "wire/video_report.hpp"

/// Every report that is accepted comes out as it came in.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const zelto::BytesView record(data, size);
  const auto report = zelto::wire::parse_video_report_record(record);
  if (report && !std::ranges::equal(zelto::wire::build_video_report_record(*report), record)) std::abort();
  return 0;
}
