#include "peer/session/own_offer.hpp"

#include <algorithm>
#include <span>
#include <string_view>

#include "host/host_actions.hpp"
#include "peer/transport/switches.hpp"
#include "session/peer_features.hpp"

namespace zelto::peer {
namespace {

// The lists know more than `start_features` starts. A peer that believed them would send sound that is only dropped
// here. Whoever builds sound or voice takes the words out of these two, which go with the last one.
constexpr std::string_view missing_capabilities[] = {"sound"};
constexpr std::string_view missing_actions[] = {"sound", "voice"};

std::vector<std::string> without(std::span<const std::string_view> missing, std::vector<std::string> words) {
  std::erase_if(words, [&](const std::string& word) { return std::ranges::find(missing, word) != missing.end(); });
  return words;
}

}  // namespace

std::vector<std::string> own_capabilities() {
  return without(missing_capabilities, session::peer_capability_tokens(!is_switched_on("ZELTO_NO_VRATE2")));
}

std::vector<std::string> own_host_actions(bool may_control) {
  if (!may_control) return {"quality"};
  return without(missing_actions, host::supported_host_actions());
}

}  // namespace zelto::peer
