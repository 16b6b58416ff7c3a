#pragma once

#include <string>
#include <vector>

namespace zelto::host {

/// What a viewer may ask this computer to do besides input, by the words of the session's protocol.
std::vector<std::string> supported_host_actions();

}  // namespace zelto::host
