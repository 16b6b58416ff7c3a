#pragma once

#include <optional>

#include "account/account_authorization.hpp"
#include "async/queue.hpp"
#include "base/session_error.hpp"
#include "registration/registration.hpp"
#include "registration/sessions/session_line.hpp"

namespace zelto::registration {

/// Connects to the service, registers there and serves the line's sessions until the connection ends. Gives the reason.
async::Awaitable<SessionError> run_registration_attempt(const Registration& registration, net::Url endpoint,
                                                        std::optional<account::AccountAuthorization> authorization,
                                                        SessionLine& line,
                                                        async::QueueReceiver<session::RegistrationCommand>& commands);

}  // namespace zelto::registration
