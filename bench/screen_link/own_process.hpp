#pragma once

#include <functional>

namespace zelto::screen_link {

/// Runs something in a process of its own, since it changes its network, and waits for it. False when it failed, which
/// has said why.
bool run_in_own_process(const std::function<void()>& action);

}  // namespace zelto::screen_link
