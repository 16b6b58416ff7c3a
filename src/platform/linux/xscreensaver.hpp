#pragma once

#include "platform/linux/x11_connection.hpp"

namespace zelto::platform {

/// Asks XScreenSaver to lock, if it runs there. It takes this wish only from programs of its own X server: that of the
/// login service makes it hide the desktop, and any key brings that back. False when none runs.
bool ask_xscreensaver(const X11Connection& x);

/// Only for one that runs: when it ends while it locks the screen, the server goes on saying that it does.
bool is_locked_by_xscreensaver(const X11Connection& x);

}  // namespace zelto::platform
