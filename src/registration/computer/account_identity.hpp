#pragma once

#include <optional>

#include "account/account_authorization.hpp"
#include "account/device_ticket.hpp"
#include "registration/registration.hpp"

/// For whom this computer registers.
namespace zelto::registration {

/// The signed-in person's authorization; nothing in the modes that need none. An operation that is given is told to end
/// when the person is no longer signed in.
async::Awaitable<std::optional<account::AccountAuthorization>> current_mode_authorization(
    const Registration& registration, std::optional<account::ProtectedOperation> operation = std::nullopt);

backend::StaffIdentity mode_account_identity(const RegistrationMode& mode,
                                             const std::optional<account::AccountAuthorization>& authorization);

/// True also when one of them was read later than the other.
bool is_same_account(const backend::StaffIdentity& one, const backend::StaffIdentity& other);

account::DeviceBinding device_binding(const backend::DeviceEnrollment& enrollment);

}  // namespace zelto::registration
