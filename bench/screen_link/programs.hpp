#pragma once

#include <string>

namespace zelto::screen_link {

// What a person starts. Both throw an `EngineError`.

/// Prints how fast a screen gets from one process to the other: directly, through a relay, and with 2% of all packets
/// lost. False when one of the three failed, which has said why.
bool measure_links();

/// Brings two applications together through the local services, the way people do, and leaves what one of them sees in
/// a folder. With a renewal it takes half a minute longer.
void demonstrate(const std::string& folder, bool with_renewal);

}  // namespace zelto::screen_link
