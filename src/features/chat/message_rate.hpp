#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "base/clock.hpp"

namespace zelto::features {

/// Counts the messages of each second against a limit.
class MessageRate {
public:
  explicit MessageRate(std::uint32_t most) : most_(most) {}

  /// Counts one more message. When it is one too many, nothing is counted, and the answer tells how long to wait. Those
  /// that are still under way count again in each new second.
  std::optional<Duration> delay_for(Instant now, std::uint32_t under_way = 0) {
    if (now - begin_ >= second) {
      begin_ = now;
      count_ = under_way;
    }
    if (count_ >= most_) return begin_ + second - now;
    ++count_;
    return std::nullopt;
  }

private:
  static constexpr std::chrono::seconds second{1};

  std::uint32_t most_;
  std::uint32_t count_ = 0;
  Instant begin_{};
};

}  // namespace zelto::features
