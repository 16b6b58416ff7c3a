#pragma once

#include <variant>

#include "backend/enrollment.hpp"
#include "session/view/engine_status.hpp"

namespace zelto::registration {

namespace mode {

/// The computer of the signed-in person, who answers requests.
struct Attended {};

/// A computer without a person: it lets in whom its company allows.
struct StartupHost {
  backend::DeviceEnrollment enrollment;
  session::UnattendedDisplay display;
};

/// A person without an account, who gets help once.
struct SupportHost {
  backend::DeviceEnrollment enrollment;
};

}  // namespace mode

/// As what this computer registers.
using RegistrationMode = std::variant<mode::Attended, mode::StartupHost, mode::SupportHost>;

}  // namespace zelto::registration
