#include "session/connection/connection_turns.hpp"

namespace zelto::session {

std::unique_ptr<ConnectionTurns::Place> ConnectionTurns::enter(const std::shared_ptr<ConnectionTurns>& line) {
  const std::lock_guard lock(line->mutex_);
  const std::uint64_t number = ++line->last_number_;
  line->line_.push_back(number);
  line->turn_.set(number);
  return std::make_unique<Place>(line, number);
}

void ConnectionTurns::leave(std::uint64_t number) {
  const std::lock_guard lock(mutex_);
  std::erase(line_, number);
  turn_.set(line_.empty() ? 0 : line_.back());
}

}  // namespace zelto::session
