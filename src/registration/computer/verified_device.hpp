#pragma once

#include <vector>

#include "backend/enrollment.hpp"
#include "wire/device_ticket.hpp"

namespace zelto::registration {

/// This computer as its services know it, found out anew for each connection.
struct VerifiedDevice {
  backend::DeviceEnrollment enrollment;  // with the account for which it registers
  wire::DeviceTicket ticket;             // the newest one
  std::vector<PublicKey> authority_keys;
};

}  // namespace zelto::registration
