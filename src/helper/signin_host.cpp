#include "base/error.hpp"
#include "helper/commands.hpp"
#include "helper/signin_settings.hpp"

namespace zelto::helper {

void run_signin_host(const Parameter&) {
  read_signin_settings();
  throw EngineError("Cannot start the host runtime");
}

}  // namespace zelto::helper
