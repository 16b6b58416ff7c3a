/*
 * Keeps one map from each code to the sessions holding it, and drops a code with its last holder,
 * so a missing entry means that nobody holds it.
 */
#include "host/input/press_tracker.hpp"

namespace zelto::host {

bool PressTracker::press_reaches_system(Code code, const Uuid& session) const {
  const auto found = holders_.find(code);
  return found == holders_.end() || found->second.contains(session);
}

// Ask before note_release: afterwards the last holder is gone and the answer would be false.
bool PressTracker::release_reaches_system(Code code, const Uuid& session) const {
  const auto found = holders_.find(code);
  return found != holders_.end() && found->second.size() == 1 && found->second.contains(session);
}

void PressTracker::note_release(Code code, const Uuid& session) {
  const auto found = holders_.find(code);
  if (found == holders_.end()) return;
  found->second.erase(session);
  if (found->second.empty()) holders_.erase(found);
}

std::vector<PressTracker::Code> PressTracker::held_by(const Uuid& session) const {
  std::vector<Code> held;
  for (const auto& [code, sessions] : holders_) {
    if (sessions.contains(session)) held.push_back(code);
  }
  return held;
}

}  // namespace zelto::host
