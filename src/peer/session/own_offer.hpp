#pragma once

#include <string>
#include <vector>

namespace zelto::peer {

// What this computer tells a peer of itself.

/// What its program can do.
std::vector<std::string> own_capabilities();

/// What a viewer may ask this host for.
std::vector<std::string> own_host_actions(bool may_control);

}  // namespace zelto::peer
