#pragma once

#include <memory>
#include <optional>

#include "account/account_authorization.hpp"
#include "account/identity_cell.hpp"
#include "wire/device_ticket.hpp"

namespace zelto::account {

/// This computer as it is registered.
struct DeviceBinding {
  Uuid device;
  Uuid profile;                // of the person under whom it is
  std::optional<Uuid> tenant;  // the company that it belongs to, if any
  std::uint32_t connection_id = 0;
  std::uint64_t generation = 0;
  bool staff = false;
};

/// Has the identity authority certify this computer, for a signed-in person or, without one, for always-on hosting. The
/// ticket says what was asked and nothing else. Throws a `SessionError`.
async::Awaitable<wire::DeviceTicket> request_device_ticket(std::shared_ptr<IdentityCell> identity,
                                                           DeviceBinding binding,
                                                           std::optional<AccountAuthorization> authorization);

}  // namespace zelto::account
