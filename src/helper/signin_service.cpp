#include "base/error.hpp"
#include "helper/commands.hpp"

namespace zelto::helper {

void run_signin_service(const Parameter&) {
  throw EngineError("Run this as the Windows service");
}

}  // namespace zelto::helper
