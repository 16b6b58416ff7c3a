#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "backend/enrollment_records.hpp"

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

/// Some of a company's devices.
struct InventoryPage {
  std::vector<backend::InventoryDevice> devices;
  std::optional<Uuid> next;  // where the next page goes on, if there is more
};
constexpr auto json_record(json::Tag<InventoryPage>) {
  return json::record(json::field("devices", &InventoryPage::devices), json::field("next", &InventoryPage::next));
}

}  // namespace zelto::commands
