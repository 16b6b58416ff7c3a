#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>

namespace zelto::rtc {

/// How far `to` lies ahead of `from`, for numbers that start again at 0 after 65,535. Negative: behind.
constexpr std::int16_t serial_distance(std::uint16_t from, std::uint16_t to) {
  return static_cast<std::int16_t>(static_cast<std::uint16_t>(to - from));
}

/// Turns 16-bit numbers that start again into 64-bit numbers that go on.
class SerialExtender {
public:
  std::int64_t extend(std::uint16_t number) {
    // The first round is number 1, so that what came just before the first number stays positive.
    if (!highest_) highest_ = 0x10000 + std::int64_t{number};
    const std::int64_t extended = *highest_ + serial_distance(static_cast<std::uint16_t>(*highest_), number);
    highest_ = std::max(*highest_, extended);
    return extended;
  }

private:
  std::optional<std::int64_t> highest_;
};

}  // namespace zelto::rtc
