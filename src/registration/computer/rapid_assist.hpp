#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "account/identity_cell.hpp"
#include "session/engine_core.hpp"

namespace zelto::registration {

/// Lets a person without an account be helped: gives the number to tell the helper, and registers this computer as soon
/// as the data service has enrolled it. That is looked after until the engine shuts down.
async::Awaitable<std::uint32_t> start_support_host(session::EngineCore core, std::string device_name,
                                                   std::shared_ptr<account::IdentityCell> identity);

}  // namespace zelto::registration
