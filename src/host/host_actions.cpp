#include "host/host_actions.hpp"

namespace zelto::host {

std::vector<std::string> supported_host_actions() {
  return {"restart", "sound", "wol", "quality", "voice", "privacy", "block", "pointer", "lock", "lockend", "meet"};
}

}  // namespace zelto::host
