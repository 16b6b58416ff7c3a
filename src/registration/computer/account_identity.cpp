#include "registration/computer/account_identity.hpp"

#include "base/error.hpp"

namespace zelto::registration {

async::Awaitable<std::optional<account::AccountAuthorization>> current_mode_authorization(
    const Registration& registration, std::optional<account::ProtectedOperation> operation) {
  if (!std::holds_alternative<mode::Attended>(registration.mode)) co_return std::nullopt;
  co_return co_await account::current_account_authorization(registration.core.account, std::move(operation));
}

backend::StaffIdentity mode_account_identity(const RegistrationMode& mode,
                                             const std::optional<account::AccountAuthorization>& authorization) {
  if (const auto* host = std::get_if<mode::StartupHost>(&mode)) return host->enrollment.identity;
  if (const auto* host = std::get_if<mode::SupportHost>(&mode)) return host->enrollment.identity;
  require(authorization.has_value(), "Interactive account authorization is unavailable");
  return authorization->identity;
}

bool is_same_account(const backend::StaffIdentity& one, const backend::StaffIdentity& other) {
  return one.profile == other.profile && one.organization == other.organization && one.is_staff == other.is_staff;
}

account::DeviceBinding device_binding(const backend::DeviceEnrollment& enrollment) {
  const backend::StaffIdentity& account = enrollment.identity;
  return {enrollment.device,        account.profile,       account.organization,
          enrollment.connection_id, enrollment.generation, account.is_staff};
}

}  // namespace zelto::registration
