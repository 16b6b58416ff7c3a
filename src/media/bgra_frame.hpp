#pragma once

#include <cstdint>
#include <memory>
#include <new>
#include <string_view>
#include <tl/expected.hpp>
#include <vector>

#include "base/clock.hpp"
#include "base/secret.hpp"

namespace zelto::media {

/// Wipes pictures before their memory goes back, since they can show anything. Bytes that a `resize` adds are left
/// unset: whoever makes a picture writes each of them anyway.
template <class T>
struct PixelAllocator : WipingAllocator<T> {
  PixelAllocator() = default;
  template <class U>
  PixelAllocator(const PixelAllocator<U>&) {}
  template <class U>
  struct rebind {
    using other = PixelAllocator<U>;
  };
  template <class U>
  void construct(U* place) {
    ::new (static_cast<void*>(place)) U;
  }
};

using Pixels = std::vector<std::uint8_t, PixelAllocator<std::uint8_t>>;

constexpr std::uint64_t max_frame_side = 8192;
constexpr std::uint64_t max_frame_bytes = 0x10000000;

/// One picture. Rows run from top to bottom, each pixel is blue, green, red, alpha. Made by `new_bgra_frame` only, so
/// its measures always fit its pixels.
struct BgraFrame {
  Pixels pixels;
  Instant captured_at;
  std::uint64_t width;
  std::uint64_t height;
  std::uint64_t stride;  // bytes from one row to the next
};

/// A picture that is shared between threads and no longer changes.
using SharedFrame = std::shared_ptr<const BgraFrame>;

enum class FrameLayoutError { layout, tile };
std::string_view frame_layout_error_text(FrameLayoutError error);

/// Takes over the pixels and stamps the present time; refused pixels are wiped.
tl::expected<BgraFrame, FrameLayoutError> new_bgra_frame(std::uint64_t width, std::uint64_t height,
                                                         std::uint64_t stride, Pixels pixels);

}  // namespace zelto::media
