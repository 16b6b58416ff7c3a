#include "media/change_detector.hpp"

#include <cstring>
#include <utility>

namespace zelto::media {

RowRange DamageTracker::frame_changed_since_last(const SharedFrame& frame) {
  const SharedFrame last = std::exchange(last_, frame);
  if (frame == last) return {};
  if (!last || last->width != frame->width || last->height != frame->height) return {0, frame->height};

  const auto same_row = [&](std::size_t row) {
    return std::memcmp(frame->pixels.data() + row * frame->stride, last->pixels.data() + row * last->stride,
                       4 * frame->width) == 0;
  };
  RowRange changed{0, frame->height};
  while (same_row(changed.begin)) {
    if (++changed.begin == changed.end) return {};
  }
  while (same_row(changed.end - 1)) --changed.end;
  return changed;
}

}  // namespace zelto::media
