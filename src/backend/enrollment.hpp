#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "backend/backend_client.hpp"
#include "backend/enrollment_records.hpp"
#include "backend/staff_identity.hpp"

// Which enrolment stands behind a device, a connection ID or a key.
namespace zelto::backend {

/// The enrolment of a device in force, and as whom the person found it.
struct DeviceEnrollment {
  StaffIdentity identity;
  Uuid device;
  std::uint64_t generation = 0;
  std::uint32_t connection_id = 0;
  PublicKey key{};
};

/// The device's key, if the enrolment is in force and the key is sound.
std::optional<PublicKey> enrollment_verifying_key(const EnrollmentRow& row);

/// The one enrolment in force with that property: "device_id=eq.{}" or "connection_id=eq.{}".
async::Awaitable<BackendResult<EnrollmentRow>> read_enrollment(const BackendClient& client, std::string_view token,
                                                               std::string_view condition);

/// The enrolment in force of the computer with that key. It can have been added more than once, and then it is always
/// the same one.
async::Awaitable<BackendResult<EnrollmentRow>> read_enrollment_by_key(const BackendClient& client,
                                                                      std::string_view token, const PublicKey& key);

/// The computers of the person's personal account, by ascending connection ID. One that is not sound is left out, so
/// that the others stay within reach.
async::Awaitable<BackendResult<std::vector<PersonalDevice>>> rpc_remote_personal_devices(const BackendClient& client,
                                                                                         std::string_view token);

async::Awaitable<BackendResult<DeviceEnrollment>> find_enrollment_by_device(const BackendClient& client,
                                                                            std::string_view token, Uuid device);

/// For the staff: what the computer with that key is enrolled as; nothing when it is not.
async::Awaitable<BackendResult<std::optional<EnrollmentLookupRow>>> find_enrollment_by_public_key(
    const BackendClient& client, std::string_view token, const PublicKey& key);

/// The key of the device behind a connection ID. With `personal` the person's own computers are looked at first.
async::Awaitable<BackendResult<PublicKey>> lookup_personal_devices(const BackendClient& client, std::string_view token,
                                                                   std::uint32_t connection_id, bool personal);

}  // namespace zelto::backend
