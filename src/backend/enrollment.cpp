#include "backend/enrollment.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "backend/input_checks.hpp"
#include "base/encoding.hpp"

namespace zelto::backend {
namespace {

/// Reads what `bytea_hex_literal` writes, with digits in either case.
std::optional<PublicKey> parse_public_key(std::string_view text) {
  PublicKey key;
  if (!text.starts_with("\\x")) return std::nullopt;
  const auto bytes = from_hex(text.substr(2));
  if (!bytes || bytes->size() != key.size()) return std::nullopt;
  std::ranges::copy(*bytes, key.begin());
  return is_sound_public_key(key) ? std::optional(key) : std::nullopt;
}

bool is_sound(const PersonalDevice& device) {
  return checked_display_name(device.name) && is_device_os(device.os) && enrollment_verifying_key(device.enrollment);
}

/// What a row says of its device, if it is in force.
BackendResult<DeviceEnrollment> enrollment_of(const StaffIdentity& identity, const EnrollmentRow& row) {
  const auto key = enrollment_verifying_key(row);
  if (!key) return refused;
  return DeviceEnrollment{identity, row.device_id, row.generation, row.connection_id, *key};
}

BackendResult<PublicKey> key_of(const EnrollmentRow& row) {
  const auto key = enrollment_verifying_key(row);
  if (!key) return refused;
  return *key;
}

}  // namespace

std::optional<PublicKey> enrollment_verifying_key(const EnrollmentRow& row) {
  if (row.device_id.is_nil() || row.revoked_at || row.generation == 0 || !is_connection_id(row.connection_id)) {
    return std::nullopt;
  }
  return parse_public_key(row.public_key);
}

async::Awaitable<BackendResult<EnrollmentRow>> read_enrollment(const BackendClient& client, std::string_view token,
                                                               std::string_view condition) {
  const std::string path = fmt::format(
      "/rest/v1/remote_device_enrollments?{}&revoked_at=is.null"
      "&select=device_id,connection_id,generation,public_key,revoked_at&limit=2",
      condition);
  co_return only_row(co_await get_backend_json(client, path, token, decode_enrollment_rows));
}

async::Awaitable<BackendResult<EnrollmentRow>> read_enrollment_by_key(const BackendClient& client,
                                                                      std::string_view token, const PublicKey& key) {
  const std::string path = fmt::format(
      "/rest/v1/remote_device_enrollments?public_key=eq.%5Cx{}&revoked_at=is.null"
      "&select=device_id,connection_id,generation,public_key,revoked_at&order=connection_id.asc&limit=1",
      to_hex(key));
  auto row = only_row(co_await get_backend_json(client, path, token, decode_enrollment_rows));
  if (row && enrollment_verifying_key(*row) != key) co_return refused;
  co_return row;
}

async::Awaitable<BackendResult<std::vector<PersonalDevice>>> rpc_remote_personal_devices(const BackendClient& client,
                                                                                         std::string_view token) {
  auto devices =
      co_await get_backend_json(client, "/rest/v1/rpc/remote_personal_devices", token, decode_personal_device_rows);
  if (!devices) co_return devices;
  std::erase_if(*devices, [](const PersonalDevice& device) { return !is_sound(device); });
  const auto number = [](const PersonalDevice& device) { return device.enrollment.connection_id; };
  if (std::ranges::adjacent_find(*devices, std::greater_equal(), number) != devices->end()) co_return refused;
  co_return devices;
}

async::Awaitable<BackendResult<DeviceEnrollment>> find_enrollment_by_device(const BackendClient& client,
                                                                            std::string_view token, Uuid device) {
  auto identity = co_await resolve_staff_identity(client, token, true);
  if (identity && identity->is_personal()) {
    const auto devices = co_await rpc_remote_personal_devices(client, token);
    if (!devices) co_return tl::unexpected(devices.error());
    for (const PersonalDevice& each : *devices) {
      if (each.enrollment.device_id == device) co_return enrollment_of(*identity, each.enrollment);
    }
    identity = co_await resolve_staff_identity(client, token, false);
  }
  if (!identity) co_return tl::unexpected(identity.error());

  const auto row = co_await read_enrollment(client, token, fmt::format("device_id=eq.{}", device.text()));
  if (!row) co_return tl::unexpected(row.error());
  if (row->device_id != device) co_return refused;
  co_return enrollment_of(*identity, *row);
}

async::Awaitable<BackendResult<std::optional<EnrollmentLookupRow>>> find_enrollment_by_public_key(
    const BackendClient& client, std::string_view token, const PublicKey& key) {
  const auto staff = co_await require_staff(client, token);
  if (!staff) co_return tl::unexpected(staff.error());
  const std::string path = fmt::format(
      "/rest/v1/remote_device_enrollments?public_key=eq.%5Cx{}&revoked_at=is.null"
      "&select=device_id,connection_id,devices(name)&order=connection_id.asc&limit=1",
      to_hex(key));
  const auto rows = co_await get_backend_json(client, path, token, decode_enrollment_lookup_rows);
  if (!rows) co_return tl::unexpected(rows.error());
  if (rows->empty()) co_return std::nullopt;
  const EnrollmentLookupRow& row = rows->front();
  if (!is_connection_id(row.connection_id) || !is_received_name(row.devices.name)) co_return refused;
  co_return row;
}

async::Awaitable<BackendResult<PublicKey>> lookup_personal_devices(const BackendClient& client, std::string_view token,
                                                                   std::uint32_t connection_id, bool personal) {
  if (!is_connection_id(connection_id)) co_return refused;
  if (personal) {
    const auto devices = co_await rpc_remote_personal_devices(client, token);
    if (!devices) co_return tl::unexpected(devices.error());
    for (const PersonalDevice& each : *devices) {
      if (each.enrollment.connection_id == connection_id) co_return key_of(each.enrollment);
    }
  }
  const auto row = co_await read_enrollment(client, token, fmt::format("connection_id=eq.{}", connection_id));
  if (!row) co_return tl::unexpected(row.error());
  if (row->connection_id != connection_id) co_return refused;
  co_return key_of(*row);
}

}  // namespace zelto::backend
