#pragma once

#include <cstdint>
#include <string>

#include "base/json.hpp"
#include "base/uuid.hpp"

namespace zelto::wire {

/// What a host on the sign-in screen must know to register: it runs before anyone signs in.
struct SigninSettings {
  std::uint16_t version = 1;
  Uuid device;
  Uuid profile;
  Uuid tenant;
  std::uint32_t connection_id = 0;
  std::uint64_t generation = 0;
  bool control = false;
  bool operator==(const SigninSettings&) const = default;

  /// False for what no service gives out; a host could not register with it.
  bool is_valid() const {
    return version == 1 && !device.is_nil() && !profile.is_nil() && !tenant.is_nil() && connection_id >= 100'000'000 &&
           connection_id <= 999'999'999 && generation > 0 && generation < std::uint64_t{1} << 63;
  }
};
constexpr auto json_record(json::Tag<SigninSettings>) {
  return json::strict_record(
      json::field("version", &SigninSettings::version), json::field("device", &SigninSettings::device),
      json::field("profile", &SigninSettings::profile), json::field("tenant", &SigninSettings::tenant),
      json::field("connection_id", &SigninSettings::connection_id),
      json::field("generation", &SigninSettings::generation), json::field("control", &SigninSettings::control));
}

/// What everybody on the computer may know of that host.
struct SigninStatus {
  std::uint32_t connection_id = 0;
  std::string name;
  bool operator==(const SigninStatus&) const = default;
};
constexpr auto json_record(json::Tag<SigninStatus>) {
  return json::record(json::field("connection_id", &SigninStatus::connection_id),
                      json::field("name", &SigninStatus::name));
}

}  // namespace zelto::wire
