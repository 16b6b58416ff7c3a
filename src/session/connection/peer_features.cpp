#include "session/connection/peer_features.hpp"

namespace zelto::session {

std::vector<std::string> peer_capability_tokens(bool vrate2_enabled, bool decodes_high_profile) {
  std::vector<std::string> tokens = {"clip2", "clip-same", "allmon", "print", "sound", "hd",
                                     "uhd",   "cursor",    "vidle",  "vrate", "join",  "switch"};
  if (vrate2_enabled) tokens.emplace_back("vrate2");
  if (decodes_high_profile) tokens.emplace_back("h264hi");
  tokens.emplace_back("draw");
  return tokens;
}

}  // namespace zelto::session
