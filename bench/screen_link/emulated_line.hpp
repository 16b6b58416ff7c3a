#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <thread>

#include "base/clock.hpp"

namespace zelto::screen_link {

/// How a line treats its packets, the same in both directions.
struct LineSettings {
  double bits_per_second = 0;
  Duration way{};     // in one direction
  Duration jitter{};  // at most so much more, though packets never overtake each other
  double loss = 0;    // share of all packets
  Duration longest_queue = std::chrono::milliseconds(200);  // what would wait longer is dropped
};

/// A line between two networks, each with nothing else in it. It takes root.
class EmulatedLine {
public:
  /// The calling thread, and all that it starts, move into the near network. Call it before anything starts threads.
  explicit EmulatedLine(const LineSettings& settings);
  ~EmulatedLine();
  EmulatedLine(const EmulatedLine&) = delete;
  EmulatedLine& operator=(const EmulatedLine&) = delete;

  void set_rate(double bits_per_second) { bits_per_second_ = bits_per_second; }
  /// A closed line loses everything.
  void set_open(bool is_open) { is_open_ = is_open; }

  /// What `action` starts belongs to the far network.
  void at_far_end(const std::function<void()>& action) const;

private:
  void carry(const std::stop_token& stop) const;

  const LineSettings settings_;
  std::atomic<double> bits_per_second_;
  std::atomic<bool> is_open_ = true;
  int networks_[2] = {-1, -1};  // near and far
  int devices_[2] = {-1, -1};
  std::jthread carrier_;
};

}  // namespace zelto::screen_link
