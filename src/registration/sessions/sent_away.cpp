#include "registration/sessions/sent_away.hpp"

#include <algorithm>

namespace zelto::registration {

using namespace std::chrono_literals;

void SentAway::add(std::uint32_t viewer, std::optional<wire::LinkId> told_by, BootInstant since) {
  viewers_.push_back({viewer, told_by, since});
}

void SentAway::note_sent(const wire::LinkId& session, BootInstant now) {
  for (Viewer& one : viewers_) {
    if (one.told_by == session) one.since = now;
  }
}

void SentAway::note_told(const wire::LinkId& session, BootInstant now) {
  for (Viewer& one : viewers_) {
    if (one.told_by == session && now - one.since >= patience_with_service) one.told_by.reset();
  }
  std::erase_if(viewers_, [&](const Viewer& one) { return one.told_by == session && one.since >= line_since_; });
}

void SentAway::note_lost(std::uint32_t viewer, BootInstant now) {
  returning_[viewer] = now + 1min;
  for (Viewer& one : viewers_) {
    if (one.number == viewer) one.told_by.reset();
  }
}

void SentAway::note_welcome(std::uint32_t viewer) {
  std::erase_if(viewers_, [&](const Viewer& one) { return one.number == viewer; });
}

void SentAway::add_returning(BootInstant now) {
  std::erase_if(returning_, [now](const auto& one) { return now >= one.second; });
  for (const auto& [viewer, until] : returning_) add(viewer, std::nullopt, now);
}

bool SentAway::includes(std::uint32_t viewer, BootInstant now) {
  std::erase_if(viewers_, [now](const Viewer& one) { return now - one.since > 2min; });
  return std::ranges::any_of(
      viewers_, [&](const Viewer& one) { return one.number == viewer && (!one.told_by || one.since < line_since_); });
}

}  // namespace zelto::registration
