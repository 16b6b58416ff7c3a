#include "platform/processors.hpp"

#include <sched.h>

#include <algorithm>

namespace zelto::platform {

std::size_t available_processors() {
  cpu_set_t allowed;
  if (sched_getaffinity(0, sizeof(allowed), &allowed) != 0) return 1;
  return static_cast<std::size_t>(std::max(CPU_COUNT(&allowed), 1));
}

}  // namespace zelto::platform
