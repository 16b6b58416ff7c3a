/*
 * Tracks missing packets in a ring of one-byte states, indexed by the extended number. New numbers
 * enter as missing, requests count the state up, and arrival or giving up ends the wait. Both
 * counters change only in `set_state`, which keeps them in step with the ring.
 */
#include "rtc/rtp/arrival_log.hpp"

#include <algorithm>

namespace zelto::rtc {

bool ArrivalLog::add(std::uint16_t sequence) {
  const std::int64_t number = extender_.extend(sequence);
  if (highest_ < 0) highest_ = number - 1;
  // Its place in the ring already belongs to a newer number, so it passes as new.
  if (number <= highest_ - static_cast<std::int64_t>(states_.size())) return true;
  if (number > highest_) advance_to(number);
  if (state(number) == arrived) return false;
  set_state(number, arrived);
  return true;
}

/// Everything between the highest number so far and this one is missing until it comes.
void ArrivalLog::advance_to(std::int64_t number) {
  // After a long jump one round of the ring is enough: with 4196 places, a jump from 10 to 10000
  // starts at 5805.
  const std::int64_t first_new = std::max(highest_ + 1, number - static_cast<std::int64_t>(states_.size()) + 1);
  for (std::int64_t next = first_new; next <= number; ++next) {
    set_state(next, 0);
    if (state(next - history_) < given_up) set_state(next - history_, given_up);
  }
  highest_ = number;
}

void ArrivalLog::set_state(std::int64_t number, std::uint8_t value) {
  std::uint8_t& place = state(number);
  wanted_ -= place < given_up ? 1 : 0;
  wanted_ += value < given_up ? 1 : 0;
  never_asked_for_ -= place == 0 ? 1 : 0;
  never_asked_for_ += value == 0 ? 1 : 0;
  place = value;
}

void ArrivalLog::take_requests(std::vector<std::uint16_t>& numbers, bool only_new) {
  if (wanted_ == 0) return;
  for (std::int64_t number = highest_ - history_ + 1; number <= highest_; ++number) {
    const std::uint8_t requests = state(number);
    if (requests >= given_up || (only_new && requests != 0)) continue;
    numbers.push_back(static_cast<std::uint16_t>(number));
    // The tenth request brings the state to `given_up`, which also takes the number out of
    // `wanted_`.
    set_state(number, requests + 1);
  }
}

}  // namespace zelto::rtc
