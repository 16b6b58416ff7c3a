#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/json.hpp"

namespace zelto::upkeep {

/// What people who look after a computer want to know first.
struct DeviceHealth {
  std::string name;
  std::string os;
  std::string model;
  std::string cpu;
  std::uint64_t ram_gb = 0;
  std::uint64_t disk_free_gb = 0;
  std::uint64_t disk_total_gb = 0;
  std::string user;
  std::string last_boot;
  bool pending_reboot = false;
};
constexpr auto json_record(json::Tag<DeviceHealth>) {
  using T = DeviceHealth;
  using json::defaulted;
  return json::record(
      json::field("name", &T::name, defaulted), json::field("os", &T::os, defaulted),
      json::field("model", &T::model, defaulted), json::field("cpu", &T::cpu, defaulted),
      json::field("ram_gb", &T::ram_gb, defaulted), json::field("disk_free_gb", &T::disk_free_gb, defaulted),
      json::field("disk_total_gb", &T::disk_total_gb, defaulted), json::field("user", &T::user, defaulted),
      json::field("last_boot", &T::last_boot, defaulted), json::field("pending_reboot", &T::pending_reboot, defaulted));
}

/// Reads what the health script of this computer printed.
DeviceHealth decode_device_health(std::string_view text);

/// Runs that script. Blocks.
DeviceHealth collect_device_health();

}  // namespace zelto::upkeep
