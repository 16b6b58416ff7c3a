#pragma once

#include <memory>

#include "account/identity_cell.hpp"
#include "registration/registration_mode.hpp"
#include "session/engine_core.hpp"

namespace zelto::registration {

/// Registers this computer and keeps it registered, until `disconnect_device`. `identity` is what it signs with.
async::Awaitable<> start_registration(session::EngineCore core, RegistrationMode mode,
                                      std::shared_ptr<account::IdentityCell> identity);

/// The same for the signed-in person; fine when that is done already. Help without an account makes way for it, unless
/// somebody helps just then.
async::Awaitable<> connect_device(session::EngineCore core, std::shared_ptr<account::IdentityCell> identity);

}  // namespace zelto::registration
