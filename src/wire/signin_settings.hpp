#pragma once

#include <cstdint>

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
};
constexpr auto json_record(json::Tag<SigninSettings>) {
  return json::strict_record(
      json::field("version", &SigninSettings::version), json::field("device", &SigninSettings::device),
      json::field("profile", &SigninSettings::profile), json::field("tenant", &SigninSettings::tenant),
      json::field("connection_id", &SigninSettings::connection_id),
      json::field("generation", &SigninSettings::generation), json::field("control", &SigninSettings::control));
}

}  // namespace zelto::wire
