#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "media/bgra_frame.hpp"

namespace zelto::media {

/// Rows of 32-bit pixels in somebody else's memory. The fourth byte of its pixels says nothing.
struct PictureView {
  const std::uint8_t* data;
  std::size_t pitch;  // bytes from one row to the next
  std::size_t width;
  std::size_t height;
};

/// Packed and opaque. It takes the place of what `copy` held.
Pixels copy_picture(const PictureView& picture, Pixels copy = {});

/// The same in 1/`factor` of the size, each side rounded up. Blocks of pixels become their average.
Pixels copy_reduced(const PictureView& picture, std::size_t factor);

/// Turns packed pixels clockwise by one, two or three quarters.
Pixels rotate_picture(const Pixels& pixels, std::size_t width, std::size_t height, unsigned quarters);

/// False for a picture that is black all over.
bool shows_something(const Pixels& pixels);

}  // namespace zelto::media
