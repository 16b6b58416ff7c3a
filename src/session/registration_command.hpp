#pragma once

#include <variant>

#include "base/uuid.hpp"

namespace zelto::session {

namespace command {

/// Ends the peer session or colleague connection with this id.
struct RemoveColleague {
  Uuid session;
};

}  // namespace command

/// What the commands of the application ask of the running registration.
using RegistrationCommand = std::variant<command::RemoveColleague>;

}  // namespace zelto::session
