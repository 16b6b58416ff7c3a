#pragma once

#include <chrono>
#include <thread>

namespace zelto::test {

/// Waits until something is the case. False when that takes too long.
template <class Condition>
bool eventually(const Condition& condition, std::chrono::nanoseconds patience = std::chrono::seconds(20)) {
  const auto end = std::chrono::steady_clock::now() + patience;
  while (!condition()) {
    if (std::chrono::steady_clock::now() >= end) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  return true;
}

}  // namespace zelto::test
