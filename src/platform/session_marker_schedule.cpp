#include "platform/session_marker.hpp"

namespace zelto::platform {

SessionMarkerSchedule::Step SessionMarkerSchedule::next(bool session_active, BootInstant now) {
  constexpr std::chrono::seconds renewal(20);
  const bool is_due = session_active ? !written_.value_or(false) || now - changed_ >= renewal : written_.value_or(true);
  if (!is_due) return Step::nothing;
  written_ = session_active;
  changed_ = now;
  return session_active ? Step::write : Step::remove;
}

}  // namespace zelto::platform
