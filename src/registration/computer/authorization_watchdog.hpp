#pragma once

#include "async/task.hpp"
#include "registration/registration.hpp"
#include "session/session_permit.hpp"

namespace zelto::registration {

/// Ends the sessions at the moment when their permit runs out, whatever the registration is doing then.
async::Awaitable<> watch_connection_authorization(Registration registration, session::SessionPermit permit);

}  // namespace zelto::registration
