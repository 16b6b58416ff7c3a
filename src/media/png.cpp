#include "media/png.hpp"

#include <png.h>

#include "base/error.hpp"

namespace zelto::media {

SecretBytes png_of(const BgraFrame& frame) {
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  image.width = static_cast<png_uint_32>(frame.width);
  image.height = static_cast<png_uint_32>(frame.height);
  image.format = PNG_FORMAT_BGRA;
  const auto stride = static_cast<png_int_32>(frame.stride);
  SecretBytes file(PNG_IMAGE_PNG_SIZE_MAX(image));
  png_alloc_size_t size = file.size();
  if (png_image_write_to_memory(&image, file.data(), &size, 0, frame.pixels.data(), stride, nullptr) == 0) {
    throw EngineError("The picture cannot be written as PNG");
  }
  file.resize(size);
  return file;
}

}  // namespace zelto::media
