#pragma once

#include "async/awaitable.hpp"

namespace zelto::helper {

/// Presses Ctrl+Alt+Del for the people who use this computer, when they ask for it at the socket of the helper's
/// service. It answers nobody and never ends by itself.
async::Awaitable<> serve_helper_pipe();

}  // namespace zelto::helper
