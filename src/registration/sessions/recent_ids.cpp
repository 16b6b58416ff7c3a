#include "registration/sessions/recent_ids.hpp"

#include <algorithm>
#include <chrono>

namespace zelto::registration {
namespace {

constexpr std::chrono::seconds kept_for(60);

}  // namespace

void RecentIds::remember(const Uuid& id, BootInstant now) {
  while (!ids_.empty() && now - ids_.front().second >= kept_for) ids_.pop_front();
  ids_.emplace_back(id, now);
}

bool RecentIds::contains(const Uuid& id, BootInstant now) const {
  return std::ranges::any_of(ids_, [&](const auto& seen) { return seen.first == id && now - seen.second < kept_for; });
}

}  // namespace zelto::registration
