#include "backend/enrolling.hpp"

#include <algorithm>

#include "backend/input_checks.hpp"
#include "base/text.hpp"

namespace zelto::backend {

async::Awaitable<BackendResult<std::uint32_t>> rpc_remote_register_personal_device(const BackendClient& client,
                                                                                   std::string_view token,
                                                                                   std::string_view device_name,
                                                                                   std::string_view device_os,
                                                                                   const PublicKey& key) {
  const std::string_view name = trim(device_name);
  if (!checked_display_name(name) || !is_sound_public_key(key)) co_return refused;
  const auto owner = co_await resolve_staff_identity(client, token, true);
  if (!owner) co_return tl::unexpected(owner.error());
  if (!owner->is_personal()) co_return refused;
  const auto connection_id = co_await post_backend_json(
      client, "remote_register_personal_device", token,
      json::object({{"device_name", name}, {"device_os", device_os}, {"key_material", bytea_hex_literal(key)}}),
      decode_json_u32);
  if (!connection_id) co_return connection_id;

  const auto devices = co_await rpc_remote_personal_devices(client, token);
  if (!devices) co_return tl::unexpected(devices.error());
  const auto is_this = [&](const PersonalDevice& device) {
    return device.enrollment.connection_id == *connection_id && device.os == device_os &&
           enrollment_verifying_key(device.enrollment) == key;
  };
  if (std::ranges::none_of(*devices, is_this)) co_return refused;
  co_return connection_id;
}

async::Awaitable<BackendResult<DeviceEnrollment>> rpc_remote_enroll_device(const BackendClient& client,
                                                                           std::string_view token,
                                                                           const async::StopFlag& stop, Uuid target,
                                                                           const PublicKey& key) {
  if (target.is_nil() || !is_sound_public_key(key) || stop.is_raised()) co_return refused;
  const auto staff = co_await require_staff(client, token);
  if (!staff) co_return tl::unexpected(staff.error());
  if (stop.is_raised()) co_return refused;
  const std::string key_material = bytea_hex_literal(key);
  const auto row = co_await post_backend_json(client, "remote_enroll_device", token,
                                              json::object({{"key_material", key_material}, {"target", target}}),
                                              decode_enrollment_row, accept_one_object);
  if (!row) co_return tl::unexpected(row.error());
  if (row->device_id != target || row->revoked_at || row->public_key != key_material) co_return refused;

  const auto enrollment = co_await find_enrollment_by_device(client, token, target);
  if (enrollment && (enrollment->key != key || enrollment->connection_id != row->connection_id ||
                     enrollment->generation != row->generation)) {
    co_return refused;
  }
  co_return enrollment;
}

}  // namespace zelto::backend
