#pragma once

#include <functional>

#include "async/awaitable.hpp"
#include "base/crypto.hpp"
#include "registration/computer/service_connection.hpp"
#include "wire/device_ticket.hpp"

namespace zelto::registration {

/// How long the service may take for each answer.
struct DeviceLoginLimits {
  Duration challenge = std::chrono::seconds(20);
  Duration ready = std::chrono::seconds(6);
};

/// Signs the service's challenge with the key of this device.
using DeviceLoginSigner = std::function<Signature(const wire::DeviceLoginChallenge&)>;

/// Registers this device, which the ticket names, at the service. Throws a `SessionError` when that fails; what the
/// signer throws comes back too.
async::Awaitable<> log_in_device(ServiceConnection& connection, wire::DeviceTicket ticket, DeviceLoginSigner sign,
                                 DeviceLoginLimits limits = {});

}  // namespace zelto::registration
