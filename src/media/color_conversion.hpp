#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace zelto::media {

/// How a codec lays out its 4:2:0 pictures and computes their colours, which are limited-range BT.601.
struct YuvFormat {
  std::size_t chroma_step;  // from one sample of u or v to the next
  int rounding;             // added to 256 times a sample before its fraction is dropped
  // Back to red, green and blue, in units of 1 << shift.
  int luma, v_in_red, u_in_green, v_in_green, u_in_blue, shift;
};

/// Three planes: what the software codec reads and writes.
inline constexpr YuvFormat i420{1, 0, 19077, 26149, 6419, 13320, 33050, 14};
/// Luma, then u and v in turn: what graphics cards read and write.
inline constexpr YuvFormat nv12{2, 128, 298, 409, 100, 208, 516, 8};

/// Where the samples of a picture begin and how far its rows are apart.
template <class Byte>
struct YuvPlanes {
  Byte* y;
  Byte* u;
  Byte* v;
  std::size_t luma_stride;
  std::size_t chroma_stride;
};

/// Makes a row of a picture of another size. Each pixel is the rounded mean of a box of two by two pixels; `lefts`
/// tells where on the two rows each box begins, which is never at their last pixel.
void mean_of_boxes(const std::uint8_t* upper, const std::uint8_t* lower, std::span<const std::uint32_t> lefts,
                   std::uint8_t* out);

/// Converts the rows `row` and `row + 1`; `row` and `width` are even.
template <YuvFormat format>
void bgra_rows_to_yuv(const std::uint8_t* upper, const std::uint8_t* lower, std::size_t width, std::size_t row,
                      const YuvPlanes<std::uint8_t>& to);

/// Fills packed rows of 4 * width bytes.
template <YuvFormat format>
void yuv_to_bgra(const YuvPlanes<const std::uint8_t>& from, std::size_t width, std::size_t height, std::uint8_t* bgra);

}  // namespace zelto::media
