#include "session/update_gate.hpp"

#include <algorithm>
#include <chrono>
#include <mutex>

#include "platform/session_marker.hpp"

namespace zelto::session {
namespace {

std::mutex gate_mutex;
UpdateGate gate;

}  // namespace

UpdateDecision UpdateGate::decide(bool somebody_is_in_a_session, BootInstant now) const {
  using Answer = UpdateDecision::Answer;
  constexpr std::chrono::seconds pause(120);
  if (somebody_is_in_a_session) return {Answer::busy};
  if (!last_live_ || now - *last_live_ >= pause) return {Answer::go};
  const auto left = std::chrono::floor<std::chrono::seconds>(*last_live_ + pause - now).count();
  return {Answer::wait, static_cast<std::uint64_t>(std::max<std::int64_t>(left, 1))};
}

void note_session_state(bool session_is_live) {
  {
    const std::lock_guard lock(gate_mutex);
    gate.note(session_is_live, BootClock::now());
  }
  platform::write_user_session_marker(session_is_live);
}

UpdateDecision update_install_gate(bool session_is_live) {
  const bool another_is = platform::another_user_session_active();
  const std::lock_guard lock(gate_mutex);
  const BootInstant now = BootClock::now();
  gate.note(session_is_live, now);
  return gate.decide(session_is_live || another_is, now);
}

}  // namespace zelto::session
