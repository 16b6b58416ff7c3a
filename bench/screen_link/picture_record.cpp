/*
 * Turns a record into a frame: width, height and bytes per row stand at offset 4, the pixels after
 * 32 bytes. The record must be long enough for the rows asked for.
 */
#include "screen_link/picture_record.hpp"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>
#include <utility>

namespace zelto::screen_link {

media::BgraFrame frame_of(BytesView record, std::size_t most_rows) {
  constexpr std::size_t header = 32;
  std::array<std::uint32_t, 3> measures{};
  std::memcpy(measures.data(), record.data() + 4, sizeof(measures));
  const auto [width, height, row] = measures;
  const std::size_t rows = std::min<std::size_t>(height, most_rows);
  media::Pixels pixels(record.data() + header, record.data() + header + rows * row);
  // Swaps bytes 0 and 2 of each pixel, in the copy only.
  for (std::size_t i = 0; i + 4 <= pixels.size(); i += 4) std::swap(pixels[i], pixels[i + 2]);  // red and blue
  return media::new_bgra_frame(width, rows, row, std::move(pixels)).value();
}

}  // namespace zelto::screen_link
