#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "account/identity_cell.hpp"
#include "backend/enrollment.hpp"

namespace zelto::registration {

/// The number under which a computer without an account gets help, and its enrolment once somebody has made one.
struct RapidAssistHost {
  std::uint32_t connection_id = 0;
  std::optional<backend::DeviceEnrollment> enrollment;
};

/// Asks the data service for them. An `EngineError` says what went wrong.
async::Awaitable<RapidAssistHost> register_rapid_assist_host(std::string device_name,
                                                             std::shared_ptr<account::IdentityCell> identity);

}  // namespace zelto::registration
