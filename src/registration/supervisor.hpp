#pragma once

#include "async/queue.hpp"
#include "registration/registration.hpp"

namespace zelto::registration {

/// Keeps this computer registered until the registration is stopped, and shows its end. It comes by itself only when
/// trying again is of no use.
async::Awaitable<> registration_task(Registration registration,
                                     async::QueueReceiver<session::RegistrationCommand> commands);

}  // namespace zelto::registration
