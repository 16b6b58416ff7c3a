/*
 * Lists what a peer is told: capability tokens, which depend on a switch, and host actions, of
 * which a viewer without control gets only "quality".
 */
#include "peer/session/own_offer.hpp"

#include "host/host_actions.hpp"
#include "peer/transport/switches.hpp"
#include "session/connection/peer_features.hpp"

namespace zelto::peer {

std::vector<std::string> own_capabilities() {
  return session::peer_capability_tokens(!is_switched_on("ZELTO_NO_VRATE2"));
}

std::vector<std::string> own_host_actions(bool may_control) {
  return may_control ? host::supported_host_actions() : std::vector<std::string>{"quality"};
}

}  // namespace zelto::peer
