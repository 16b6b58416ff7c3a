#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "account/identity_cell.hpp"
#include "net/url.hpp"
#include "registration/registration_mode.hpp"
#include "session/engine_core.hpp"
#include "session/registration_command.hpp"

namespace zelto::registration {

/// One registration of this computer from going online to going offline, however often it has to connect.
struct Registration {
  session::EngineCore core;
  std::uint64_t generation = 0;
  async::StopFlag stopping;
  RegistrationMode mode;
  backend::StaffIdentity account;                   // for which it registers, from the beginning to the end
  std::shared_ptr<account::IdentityCell> identity;  // what this computer signs with here
  std::vector<net::Url> endpoints;                  // of the connection service; at least one
  bool force_relay = false;                         // sessions of this deployment never connect directly
  session::RegistrationQueue commands;
};

}  // namespace zelto::registration
