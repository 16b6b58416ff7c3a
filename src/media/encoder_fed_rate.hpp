#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>

namespace zelto::media {

/// How many pictures in a second an encoder is really given. It shares out its bits by that number: told too many, it
/// sends a poorer picture than the path allows; told too few, it sends more than was asked.
class FedRate {
public:
  explicit FedRate(std::uint32_t most)
      : shortest_(1e6f / static_cast<float>(most)), mean_(std::max(shortest_, 1e6f / 30)) {}

  /// The rate with this picture counted in.
  float on_picture(std::uint64_t timestamp_us) {
    if (last_) {
      // A pause of the screen says nothing about the rate at which it goes on.
      constexpr float longest = 1e6f / 10;
      const float interval = std::clamp(static_cast<float>(timestamp_us - *last_), shortest_, longest);
      mean_ += (interval - mean_) / 4;
    }
    last_ = timestamp_us;
    return 1e6f / mean_;
  }

private:
  float shortest_;  // microseconds from one picture to the next
  float mean_;
  std::optional<std::uint64_t> last_;
};

}  // namespace zelto::media
