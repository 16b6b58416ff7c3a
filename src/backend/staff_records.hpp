#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "backend/record_codec.hpp"

// What the operator's staff works with.
namespace zelto::backend {

/// A company into which computers can be enrolled.
struct EnrollmentCompany {
  Uuid client_id;
  std::string client_name;

  bool operator==(const EnrollmentCompany&) const = default;
};
constexpr auto json_record(json::Tag<EnrollmentCompany>) {
  return json::record(json::field("client_id", &EnrollmentCompany::client_id),
                      json::field("client_name", &EnrollmentCompany::client_name));
}

/// Which company a device belongs to, and which it could belong to.
struct StaffDeviceSettings {
  std::string name;
  std::string updated_at;
  std::string current_company;
  std::vector<EnrollmentCompany> companies;
};
constexpr auto json_record(json::Tag<StaffDeviceSettings>) {
  return json::record(json::field("name", &StaffDeviceSettings::name),
                      json::field("updated_at", &StaffDeviceSettings::updated_at),
                      json::field("current_company", &StaffDeviceSettings::current_company),
                      json::field("companies", &StaffDeviceSettings::companies));
}

/// A token by which many computers enrol themselves into a company; its text is told only once, when it is made.
struct RolloutToken {
  Uuid id;
  std::string label;
  std::string created_at;
  std::string expires_at;
  std::int32_t max_uses = 0;
  std::int32_t uses = 0;
  std::optional<std::string> revoked_at;
};
constexpr auto json_record(json::Tag<RolloutToken>) {
  return json::record(json::field("id", &RolloutToken::id), json::field("label", &RolloutToken::label),
                      json::field("created_at", &RolloutToken::created_at),
                      json::field("expires_at", &RolloutToken::expires_at),
                      json::field("max_uses", &RolloutToken::max_uses), json::field("uses", &RolloutToken::uses),
                      json::field("revoked_at", &RolloutToken::revoked_at));
}

/// The support ticket in which a note was saved.
struct Saved {
  std::string ticket_number;
  std::string title;
};
constexpr auto json_record(json::Tag<Saved>) {
  return json::record(json::field("ticket_number", &Saved::ticket_number), json::field("title", &Saved::title));
}

inline constexpr Decoder<std::vector<EnrollmentCompany>> decode_enrollment_company_rows = json::read;
inline constexpr Decoder<StaffDeviceSettings> decode_staff_device_settings = json::read;
inline constexpr Decoder<std::vector<RolloutToken>> decode_rollout_token_rows = json::read;
inline constexpr Decoder<Saved> decode_saved_ticket_note = json::read;

}  // namespace zelto::backend
