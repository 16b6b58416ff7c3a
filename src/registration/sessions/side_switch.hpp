#pragma once

#include <cstdint>
#include <optional>

#include "base/clock.hpp"
#include "base/crypto.hpp"
#include "session/requests/decision.hpp"
#include "wire/device_ticket.hpp"

namespace zelto::registration {

/// What opened this computer to its viewer. Only the person's word holds through the whole session.
enum class Admission { person, password, unattended_access };

/// A wish of this computer to change places with the other one.
struct PendingSwitch {
  Uuid session;
  BootInstant asked_at;
};

/// What stays of a session whose sides are being switched: only the same two computers may go on from it, and what the
/// person here allowed once need not be asked again.
struct SwitchContext {
  Uuid session;
  BootInstant since;
  std::uint32_t peer_connection_id = 0;
  PublicKey peer_key{};
  wire::DeviceTicket peer_ticket;
  std::optional<session::Decision> grants;
  bool switched = false;  // whether the sides had been switched before
  Admission admission = Admission::person;

  bool fits(const Uuid& previous, std::uint32_t connection, BootInstant now) const {
    return session == previous && peer_connection_id == connection && now - since < std::chrono::seconds(30);
  }
};

}  // namespace zelto::registration
