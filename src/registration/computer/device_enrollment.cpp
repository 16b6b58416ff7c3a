#include "registration/computer/device_enrollment.hpp"

#include "backend/service_config.hpp"
#include "base/session_error.hpp"
#include "registration/computer/account_identity.hpp"

namespace zelto::registration {
namespace {

using account::AccountAuthorization;
using backend::BackendResult;

/// The service may be out of reach for a while; only its refusal means what the sentence says.
template <class T>
T value_or_sentence(BackendResult<T> result, std::string_view sentence) {
  if (result) return *std::move(result);
  if (result.error() == backend::BackendFailure::unreachable) {
    throw session_error_from_message("Identity service unavailable");
  }
  throw EngineError(std::string(sentence));
}

async::Awaitable<BackendResult<Uuid>> find_device_by_key(const AccountAuthorization& authorization, PublicKey key) {
  const auto& client = authorization.backend;
  const std::string_view token = authorization.access_token.view();
  const auto identity = co_await resolve_staff_identity(client, token, true);
  if (!identity) co_return tl::unexpected(identity.error());
  if (identity->is_personal()) {
    const auto devices = co_await rpc_remote_personal_devices(client, token);
    if (!devices) co_return tl::unexpected(devices.error());
    for (const backend::PersonalDevice& device : *devices) {
      if (enrollment_verifying_key(device.enrollment) == key) co_return device.enrollment.device_id;
    }
  }
  const auto row = co_await read_enrollment_by_key(client, token, key);
  if (!row) co_return tl::unexpected(row.error());
  co_return row->device_id;
}

async::Awaitable<backend::DeviceEnrollment> find_enrollment(const AccountAuthorization& authorization, PublicKey key) {
  const Uuid device = value_or_sentence(co_await find_device_by_key(authorization, key),
                                        authorization.identity.is_personal()
                                            ? "Register this computer in Device settings first"
                                            : "This computer is not registered for the current account");
  co_return value_or_sentence(
      co_await find_enrollment_by_device(authorization.backend, authorization.access_token.view(), device),
      "This device is not enrolled for the current account");
}

backend::DeviceEnrollment enrollment_of(const RegistrationMode& mode) {
  if (const auto* host = std::get_if<mode::StartupHost>(&mode)) return host->enrollment;
  return std::get<mode::SupportHost>(mode).enrollment;
}

}  // namespace

async::Awaitable<VerifiedDevice> verify_device_enrollment(const Registration& registration,
                                                          std::optional<AccountAuthorization> authorization) {
  const PublicKey key = account::current_device_identity(*registration.identity).public_key();
  VerifiedDevice device{authorization ? co_await find_enrollment(*authorization, key)
                                      : enrollment_of(registration.mode)};
  device.enrollment.identity = mode_account_identity(registration.mode, authorization);
  if (device.enrollment.key != key) {
    throw SessionError("The saved device key does not match its enrollment", Cause::overtaken);
  }
  device.authority_keys = authority_public_keys(backend::built_in_service_config());
  device.ticket = co_await request_device_ticket(registration.identity, device_binding(device.enrollment),
                                                 std::move(authorization));
  co_return device;
}

}  // namespace zelto::registration
