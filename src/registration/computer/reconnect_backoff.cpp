#include "registration/computer/reconnect_backoff.hpp"

#include <algorithm>
#include <chrono>
#include <iterator>

#include "base/crypto.hpp"

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;

constexpr std::chrono::seconds base_delays[] = {1s, 2s, 4s, 8s, 16s, 30s, 60s};

std::chrono::milliseconds random_up_to(std::uint32_t limit) {
  const auto bytes = random_array<4>();
  std::uint32_t number = 0;
  for (const std::uint8_t byte : bytes) number = number << 8 | byte;
  return std::chrono::milliseconds(number % (limit + 1));
}

void count_up(std::uint8_t& counter) {
  if (counter < 255) ++counter;
}

}  // namespace

Duration ReconnectBackoff::next_base_delay() {
  const std::size_t index = std::min<std::size_t>(step_, std::size(base_delays) - 1);
  count_up(step_);
  return base_delays[index];
}

Duration ReconnectBackoff::next_delay(Duration registered_for) {
  if (registered_for >= 5s) {
    step_ = quick_retries_ = 0;
  } else if (registered_for > 0s) {
    count_up(quick_retries_);
    if (quick_retries_ == 1) {
      step_ = 0;
      return 100ms + random_up_to(300);
    }
  }
  return next_base_delay() + random_up_to(500);
}

/// Another address may do at once. When none does, each attempt is also a burden for the services that still work.
Duration ReconnectBackoff::next_reconnect_delay(Duration registered_for) {
  const Duration delay = next_delay(registered_for);
  address_ = (address_ + 1) % addresses_;
  return address_ == 0 ? delay : std::min<Duration>(delay, 1s);
}

}  // namespace zelto::registration
