#include "media/h264_access_unit.hpp"

#include <algorithm>
#include <vector>

namespace zelto::media {
namespace {

constexpr std::size_t max_start_codes = 1024;
constexpr std::size_t max_parameter_set_bytes = 65'535;

struct StartCode {
  std::size_t position;
  std::size_t end;
};

/// The first start code from `from` on. A zero byte before 00 00 01 belongs to it.
std::optional<StartCode> next_start_code(BytesView bytes, std::size_t from) {
  for (std::size_t at = from; at + 3 <= bytes.size();) {
    const std::uint8_t third = bytes[at + 2];
    if (third == 0) {
      ++at;
    } else if (third == 1 && bytes[at] == 0 && bytes[at + 1] == 0) {
      const bool long_form = at > from && bytes[at - 1] == 0;
      return StartCode{long_form ? at - 1 : at, at + 3};
    } else {
      at += 3;  // none of these three bytes can be inside a start code that begins later
    }
  }
  return std::nullopt;
}

std::optional<std::vector<StartCode>> all_start_codes(BytesView bytes) {
  std::vector<StartCode> codes;
  for (auto code = next_start_code(bytes, 0); code; code = next_start_code(bytes, code->end)) {
    if (codes.size() == max_start_codes) return std::nullopt;
    codes.push_back(*code);
  }
  return codes;
}

/// Keeps the first parameter set of a kind; a later one must repeat it.
bool remember_parameter_set(BytesView& kept, BytesView nal) {
  if (nal.size() > max_parameter_set_bytes) return false;
  if (kept.empty()) kept = nal;
  return std::ranges::equal(kept, nal);
}

}  // namespace

std::optional<H264AccessUnit> h264_annexb_to_avcc(BytesView annexb) {
  if (annexb.empty() || annexb.size() > max_h264_unit_bytes) return std::nullopt;
  const auto codes = all_start_codes(annexb);
  if (!codes || codes->empty() || codes->front().position != 0) return std::nullopt;

  H264AccessUnit unit;
  unit.avcc.reserve(annexb.size() + codes->size());  // a short start code is one byte smaller than a length
  ByteWriter out(unit.avcc);
  bool has_slice = false;
  for (std::size_t i = 0; i < codes->size(); ++i) {
    const std::size_t begin = (*codes)[i].end;
    const std::size_t end = i + 1 < codes->size() ? (*codes)[i + 1].position : annexb.size();
    const BytesView nal = annexb.subspan(begin, end - begin);
    if (nal.empty() || (nal[0] & 0x80) != 0) return std::nullopt;
    const int type = nal[0] & 0x1f;
    if (type == 0 || type >= 24) return std::nullopt;
    if (type == 7 || type == 8) {
      if (!remember_parameter_set(type == 7 ? unit.sps : unit.pps, nal)) return std::nullopt;
      continue;
    }
    if (unit.avcc.size() + 4 + nal.size() > max_h264_unit_bytes) return std::nullopt;
    out.u32(static_cast<std::uint32_t>(nal.size())).bytes(nal);
    unit.keyframe |= type == 5;
    has_slice |= type <= 5;
  }
  if (!has_slice) return std::nullopt;
  return unit;
}

}  // namespace zelto::media
