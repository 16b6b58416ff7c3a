#pragma once

#include <string_view>

namespace zelto::host {

/// Wakes a sleeping computer of any network that this one is in, by the address of its network adapter. Blocks; fails
/// with an `EngineError`.
void send_wake_on_lan(std::string_view address);

}  // namespace zelto::host
