#pragma once

#include <string>

#include "base/clock.hpp"
#include "media/bgra_frame.hpp"

namespace zelto::screen_link {

/// Tells whoever measures what a viewer sees, in the lines that `view_screen` promises.
class Witness {
public:
  /// Pictures are only kept when there is a folder for them.
  explicit Witness(std::string samples) : samples_(std::move(samples)) {}

  static void begins();
  static void finds_path(bool is_relayed);
  /// The upper rows of a picture are enough.
  static void sees(const media::BgraFrame& picture);

  /// Once a second, and for the last picture before each pause.
  bool wants_sample(bool is_pause) const;
  void keeps(const media::BgraFrame& picture);

private:
  const std::string samples_;
  int count_ = 0;
  Instant last_sample_{};
};

}  // namespace zelto::screen_link
