#include <cstdlib>

#include "media/h264_access_unit.hpp"
#include "media/h264_sps.hpp"

using namespace zelto;
using namespace zelto::media;

/// Whatever a peer sends: what passes keeps its limits, and its parameter sets lie inside the input.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const BytesView input(data, size);
  if (const auto sps = read_h264_sps(input)) (void)sps->picture_size();
  const auto unit = h264_annexb_to_avcc(input);
  if (!unit) return 0;
  for (const BytesView set : {unit->sps, unit->pps}) {
    if (!set.empty() && (set.data() < data || set.data() + set.size() > data + size)) std::abort();
  }
  if (unit->avcc.empty() || unit->avcc.size() > max_h264_unit_bytes) std::abort();
  (void)read_h264_sps(unit->sps);
  return 0;
}
