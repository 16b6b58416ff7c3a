#include "media/h264_sps.hpp"

namespace zelto::media {
namespace {

/// Reads the bits of a NAL unit without its emulation prevention bytes. Once a read fails, all later ones fail too.
class BitReader {
public:
  explicit BitReader(BytesView bytes) : bytes_(bytes) {}

  bool failed() const { return failed_; }

  bool flag() {
    if (bits_left_ == 0 && !load_byte()) return false;
    --bits_left_;
    return ((current_ >> bits_left_) & 1) != 0;
  }

  std::uint32_t bits(int count) {
    std::uint32_t value = 0;
    while (count-- > 0) value = (value << 1) | (flag() ? 1 : 0);
    return value;
  }

  /// Exp-Golomb code; a value above `max` is a failure.
  std::uint64_t number(std::uint64_t max) {
    int zeros = 0;
    while (!failed_ && !flag()) ++zeros;
    if (failed_ || zeros > 32) return fail();
    std::uint64_t value = 1;
    for (int i = 0; i < zeros; ++i) value = (value << 1) | (flag() ? 1 : 0);
    return value - 1 <= max ? value - 1 : fail();
  }

private:
  std::uint64_t fail() {
    failed_ = true;
    return 0;
  }

  bool load_byte() {
    if (zeros_before_ >= 2 && at_ < bytes_.size() && bytes_[at_] == 3) {
      ++at_;
      zeros_before_ = 0;
    }
    if (failed_ || at_ == bytes_.size()) {
      failed_ = true;
      return false;
    }
    current_ = bytes_[at_++];
    zeros_before_ = current_ == 0 ? zeros_before_ + 1 : 0;
    bits_left_ = 8;
    return true;
  }

  BytesView bytes_;
  std::size_t at_ = 0;
  int zeros_before_ = 0;
  std::uint8_t current_ = 0;
  int bits_left_ = 0;
  bool failed_ = false;
};

constexpr std::uint64_t any_number = 0xfffffffe;

std::int64_t signed_number(BitReader& in) {
  const auto code = static_cast<std::int64_t>(in.number(any_number));
  return code % 2 == 0 ? -(code / 2) : (code + 1) / 2;
}

/// Each number of a list is told by its difference to the one before; 0 ends the list early.
void skip_scaling_list(BitReader& in, int size) {
  std::int64_t last = 8;
  for (int i = 0; i < size && last != 0 && !in.failed(); ++i) last = (last + signed_number(in)) & 0xff;
}

/// What only the High profile has. Its samples have 8 bits.
bool read_high_profile(BitReader& in, H264Sps& sps) {
  sps.chroma_format = static_cast<std::uint8_t>(in.number(1));
  const bool has_usual_depth = in.number(any_number) == 0 && in.number(any_number) == 0;
  in.flag();  // qpprime_y_zero_transform_bypass_flag
  if (in.flag()) {
    for (int list = 0; list < 8; ++list) {
      if (in.flag()) skip_scaling_list(in, list < 6 ? 16 : 64);
    }
  }
  return has_usual_depth;
}

void skip_picture_order(BitReader& in) {
  const std::uint64_t type = in.number(2);
  if (type == 0) {
    in.number(12);  // log2_max_pic_order_cnt_lsb_minus4
  } else if (type == 1) {
    in.flag();              // delta_pic_order_always_zero_flag
    in.number(any_number);  // offset_for_non_ref_pic
    in.number(any_number);  // offset_for_top_to_bottom_field
    const std::uint64_t offsets = in.number(255);
    for (std::uint64_t i = 0; i < offsets; ++i) in.number(any_number);
  }
}

}  // namespace

std::optional<H264Sps::Size> H264Sps::picture_size() const {
  const std::uint64_t width = 16 * width_in_mbs;
  const std::uint64_t height = 16 * height_in_map_units * (frame_mbs_only ? 1 : 2);
  if (cropped_columns >= width || cropped_rows >= height) return std::nullopt;
  return Size{width - cropped_columns, height - cropped_rows};
}

std::optional<H264Sps> read_h264_sps(BytesView nal) {
  if (nal.empty()) return std::nullopt;
  BitReader in(nal.subspan(1));
  H264Sps sps;
  sps.profile = static_cast<std::uint8_t>(in.bits(8));
  if (sps.profile != H264Sps::baseline && sps.profile != H264Sps::main && sps.profile != H264Sps::high) {
    return std::nullopt;
  }
  in.bits(16);    // constraint flags, level
  in.number(31);  // seq_parameter_set_id
  if (sps.profile == H264Sps::high && !read_high_profile(in, sps)) return std::nullopt;
  in.number(12);  // log2_max_frame_num_minus4
  skip_picture_order(in);
  in.number(16);  // max_num_ref_frames
  in.flag();      // gaps_in_frame_num_value_allowed_flag

  sps.width_in_mbs = in.number(any_number) + 1;
  sps.height_in_map_units = in.number(any_number) + 1;
  sps.frame_mbs_only = in.flag();
  if (!sps.frame_mbs_only) in.flag();  // mb_adaptive_frame_field_flag
  in.flag();                           // direct_8x8_inference_flag
  if (in.flag()) {
    // Colors have half as many samples in both directions, so cropping counts pairs of pixels.
    const std::uint64_t unit = sps.chroma_format == 0 ? 1 : 2;
    const std::uint64_t left = in.number(any_number);
    sps.cropped_columns = unit * (left + in.number(any_number));
    const std::uint64_t top = in.number(any_number);
    sps.cropped_rows = unit * (sps.frame_mbs_only ? 1 : 2) * (top + in.number(any_number));
  }
  if (in.failed()) return std::nullopt;
  return sps;
}

}  // namespace zelto::media
