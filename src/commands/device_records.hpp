#pragma once

#include <cstdint>
#include <string>

#include "base/json.hpp"
#include "base/uuid.hpp"

// What commands answer about devices.
namespace zelto::commands {

/// As what this computer is enrolled.
struct CurrentEnrollment {
  Uuid device;
  std::uint32_t connection_id = 0;
  std::string name;
};
constexpr auto json_record(json::Tag<CurrentEnrollment>) {
  return json::record(json::field("device", &CurrentEnrollment::device),
                      json::field("connection_id", &CurrentEnrollment::connection_id),
                      json::field("name", &CurrentEnrollment::name));
}

}  // namespace zelto::commands
