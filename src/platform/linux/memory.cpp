#include "platform/memory.hpp"

#include <malloc.h>

namespace zelto::platform {

void return_freed_memory() {
  malloc_trim(0);
}

}  // namespace zelto::platform
