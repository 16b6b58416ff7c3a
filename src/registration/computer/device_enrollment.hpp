#pragma once

#include <optional>

#include "account/account_authorization.hpp"
#include "registration/computer/verified_device.hpp"
#include "registration/registration.hpp"

namespace zelto::registration {

/// Finds out as what this computer is enrolled for the account, and gets a fresh ticket for it. Without a signed-in
/// person the mode tells the enrolment. An `EngineError` says what will not pass by itself.
async::Awaitable<VerifiedDevice> verify_device_enrollment(const Registration& registration,
                                                          std::optional<account::AccountAuthorization> authorization);

}  // namespace zelto::registration
