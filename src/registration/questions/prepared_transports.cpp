#include "registration/questions/prepared_transports.hpp"

#include <chrono>

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;

constexpr Duration between_questions = 12s;
constexpr Duration counted_for = 600s;
constexpr std::size_t most_questions = 6;

bool is_usable(const std::optional<session::PreparedConnection>& transport) {
  return transport && transport->is_usable();
}

}  // namespace

bool PreparedTransports::may_ask(BootInstant now) {
  // An old one is replaced before it is of no use any more.
  if (prepared_ && SteadyClock::now() - prepared_->launched >= 90s) prepared_.reset();
  if (is_usable(prepared_) || is_usable(reserved_)) return false;
  if (waits_since_ && now - *waits_since_ <= between_questions) return false;
  if (!asked_.empty() && now - asked_.back() <= between_questions) return false;
  while (!asked_.empty() && now - asked_.front() > counted_for) asked_.pop_front();
  return asked_.size() < most_questions;
}

void PreparedTransports::reserve() {
  if (prepared_) reserved_ = std::exchange(prepared_, std::nullopt);
}

const session::PreparedConnection* PreparedTransports::reserved() const {
  return is_usable(reserved_) ? &*reserved_ : nullptr;
}

}  // namespace zelto::registration
