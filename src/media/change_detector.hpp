#pragma once

#include <cstddef>

#include "media/bgra_frame.hpp"

namespace zelto::media {

/// The rows from `begin` up to, but without, `end`.
struct RowRange {
  std::size_t begin = 0;
  std::size_t end = 0;

  bool empty() const { return begin == end; }
  bool operator==(const RowRange&) const = default;
};

/// Tells an encoder which part of the screen differs from the picture before. It must see every picture.
class DamageTracker {
public:
  /// Outside the rows it gives, the picture equals the last one; empty when nothing changed.
  RowRange frame_changed_since_last(const SharedFrame& frame);

private:
  SharedFrame last_;
};

}  // namespace zelto::media
