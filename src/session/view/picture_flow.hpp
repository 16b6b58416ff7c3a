#pragma once

#include "session/view/session_snapshot.hpp"

namespace zelto::session {

/// Measures how the pictures of a session arrive.
class PictureFlow {
public:
  explicit PictureFlow(BootInstant now) : measured_at_(now) {}

  /// So many pictures have come since the beginning.
  void update(std::uint64_t pictures, BootInstant now);

  VideoQuality quality(BootInstant now) const;

private:
  std::uint64_t pictures_ = 0;
  std::optional<BootInstant> last_picture_at_;
  std::uint64_t measured_pictures_ = 0;
  BootInstant measured_at_;
  float per_second_ = 0;
};

}  // namespace zelto::session
