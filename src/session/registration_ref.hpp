#pragma once

#include <cstdint>

#include "base/json.hpp"
#include "base/uuid.hpp"

namespace zelto::session {

/// One registration of this computer, as the data service knows it.
struct RegistrationRef {
  Uuid device;
  std::uint32_t connection_id = 0;
  std::uint64_t generation = 0;

  bool operator==(const RegistrationRef&) const = default;
};
constexpr auto json_record(json::Tag<RegistrationRef>) {
  return json::record(json::field("device", &RegistrationRef::device),
                      json::field("connection_id", &RegistrationRef::connection_id),
                      json::field("generation", &RegistrationRef::generation));
}

}  // namespace zelto::session
