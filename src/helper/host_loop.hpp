#pragma once

#include <memory>

#include "account/identity_cell.hpp"
#include "async/clock.hpp"
#include "session/engine_core.hpp"
#include "wire/signin_settings.hpp"

namespace zelto::helper {

/// Keeps this computer registered as one that nobody sits at, and the installed program up to date. Never ends by
/// itself; the log of the sign-in screen tells how it goes.
async::Awaitable<> run_host_loop(session::EngineCore core, wire::SigninSettings settings,
                                 std::shared_ptr<account::IdentityCell> identity, async::Clock clock = {});

}  // namespace zelto::helper
