#pragma once

#include <cstdint>

namespace zelto::account {

// What the person chose for connections. The choices hold for the whole process and for later ones; they are read from
// the disk when somebody first asks. A setter that can't save throws `EngineError`, and its value holds until the
// process ends.

/// Whether connections to other computers only go through relay servers.
bool relay_only_pref();
void set_relay_only_pref(bool relay_only);

/// After how many idle minutes this computer ends a session; 0 for never.
std::uint32_t idle_timeout_pref();
/// More than eight hours count as eight hours.
void set_idle_timeout_pref(std::uint32_t minutes);

}  // namespace zelto::account
