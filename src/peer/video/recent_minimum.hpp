#pragma once

#include <deque>

#include "base/clock.hpp"

namespace zelto::peer {

/// The shortest of the durations that were noted lately.
class RecentMinimum {
public:
  explicit RecentMinimum(Duration memory) : memory_(memory) {}

  void add(Instant now, Duration duration) {
    while (!entries_.empty() && entries_.back().duration >= duration) entries_.pop_back();
    entries_.push_back({now, duration});
    while (now - entries_.front().when > memory_) entries_.pop_front();
  }

  Duration get() const { return entries_.empty() ? Duration{} : entries_.front().duration; }

private:
  struct Entry {
    Instant when;
    Duration duration;
  };
  const Duration memory_;
  std::deque<Entry> entries_;  // those that no later one undercut
};

}  // namespace zelto::peer
