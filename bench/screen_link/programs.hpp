#pragma once

#include <string>

namespace zelto::screen_link {

// What a person starts. Both throw an `EngineError`.

/// Prints how fast a screen gets from one process to the other: directly, through a relay, and with 2% of all packets
/// lost. False when one of the three failed, which has said why.
bool measure_links();

/// Shares a moving screen for some seconds and leaves what arrived in a folder.
void demonstrate(const std::string& folder);

}  // namespace zelto::screen_link
