#pragma once

#include "async/awaitable.hpp"
#include "base/json.hpp"
#include "session/engine_core.hpp"

namespace zelto::upkeep {

/// What the application may offer the person now; null when there is nothing newer, or nobody to ask.
async::Awaitable<json::Value> run_update_check(session::EngineCore core);

/// Fetches the newest release and hands over to its installer, which soon ends this process. Whether that disturbs
/// anybody is for the application to decide. Throws `EngineError`.
async::Awaitable<> install_update();

}  // namespace zelto::upkeep
