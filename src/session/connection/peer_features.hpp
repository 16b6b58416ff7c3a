#pragma once

#include <string>
#include <vector>

#include "media/decoder.hpp"

namespace zelto::session {

/// What this computer offers a peer, in the order in which the peers compare it.
std::vector<std::string> peer_capability_tokens(bool vrate2_enabled,
                                                bool decodes_high_profile = media::hardware_decoder_available());

}  // namespace zelto::session
