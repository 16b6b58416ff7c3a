#pragma once

#include <deque>
#include <utility>

#include "base/clock.hpp"
#include "base/uuid.hpp"

namespace zelto::registration {

/// Sessions that ended a moment ago. What the service still says about them is no surprise.
class RecentIds {
public:
  void remember(const Uuid& id, BootInstant now);
  bool contains(const Uuid& id, BootInstant now) const;

private:
  std::deque<std::pair<Uuid, BootInstant>> ids_;
};

}  // namespace zelto::registration
