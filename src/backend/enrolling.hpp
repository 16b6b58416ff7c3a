#pragma once

#include <cstdint>
#include <string_view>

#include "async/stop_flag.hpp"
#include "backend/enrollment.hpp"

// Ties this computer to an account or a company by its key. What the service answers to that is not believed: the
// enrolment is read back, and has to hold the key.
namespace zelto::backend {

/// For the owner of a personal account. Gives the connection ID of the new device.
async::Awaitable<BackendResult<std::uint32_t>> rpc_remote_register_personal_device(const BackendClient& client,
                                                                                   std::string_view token,
                                                                                   std::string_view device_name,
                                                                                   std::string_view device_os,
                                                                                   const PublicKey& key);

/// For the staff: makes this computer the device `target` of a company. Sends nothing once `stop` is raised.
async::Awaitable<BackendResult<DeviceEnrollment>> rpc_remote_enroll_device(const BackendClient& client,
                                                                           std::string_view token,
                                                                           const async::StopFlag& stop, Uuid target,
                                                                           const PublicKey& key);

}  // namespace zelto::backend
