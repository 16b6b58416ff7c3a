#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "backend/record_codec.hpp"

// The computers of a company and the sessions on them. Times and states are passed on as the service words them.
namespace zelto::backend {

struct SaasDevice {
  Uuid device_id;
  std::string name;
  std::string os;
  std::optional<Uuid> group_id;
  std::optional<std::string> group_name;
  std::optional<std::uint32_t> connection_id;
  std::optional<std::uint64_t> generation;
  std::optional<std::string> enrolled_at;
  std::optional<bool> revoked;
  std::optional<std::string> added_via;
};
constexpr auto json_record(json::Tag<SaasDevice>) {
  using T = SaasDevice;
  return json::record(json::field("device_id", &T::device_id), json::field("name", &T::name), json::field("os", &T::os),
                      json::field("group_id", &T::group_id), json::field("group_name", &T::group_name),
                      json::field("connection_id", &T::connection_id), json::field("generation", &T::generation),
                      json::field("enrolled_at", &T::enrolled_at), json::field("revoked", &T::revoked),
                      json::field("added_via", &T::added_via));
}

struct SaasDevicePresence {
  Uuid device_id;
  std::optional<std::uint32_t> connection_id;
  std::string status;
  std::optional<std::string> last_seen;
  std::optional<std::string> online_since;
  std::optional<std::string> checked_at;
};
constexpr auto json_record(json::Tag<SaasDevicePresence>) {
  using T = SaasDevicePresence;
  return json::record(json::field("device_id", &T::device_id), json::field("connection_id", &T::connection_id),
                      json::field("status", &T::status), json::field("last_seen", &T::last_seen),
                      json::field("online_since", &T::online_since), json::field("checked_at", &T::checked_at));
}

struct SaasGroup {
  Uuid group_id;
  std::string name;
  std::int32_t devices = 0;  // how many
  std::vector<Uuid> technicians;
};
constexpr auto json_record(json::Tag<SaasGroup>) {
  using T = SaasGroup;
  return json::record(json::field("group_id", &T::group_id), json::field("name", &T::name),
                      json::field("devices", &T::devices), json::field("technicians", &T::technicians));
}

struct SaasFavorite {
  Uuid device_id;
  std::string created_at;
};
constexpr auto json_record(json::Tag<SaasFavorite>) {
  return json::record(json::field("device_id", &SaasFavorite::device_id),
                      json::field("created_at", &SaasFavorite::created_at));
}

struct SaasRecentDevice {
  Uuid device_id;
  std::string last_connected_at;
};
constexpr auto json_record(json::Tag<SaasRecentDevice>) {
  return json::record(json::field("device_id", &SaasRecentDevice::device_id),
                      json::field("last_connected_at", &SaasRecentDevice::last_connected_at));
}

/// What this computer became when it was added to a company.
struct SaasEnrollment {
  Uuid device_id;
  std::uint32_t connection_id = 0;
  std::uint64_t generation = 0;
  Uuid profile;
  Uuid tenant_org;
};
constexpr auto json_record(json::Tag<SaasEnrollment>) {
  using T = SaasEnrollment;
  return json::record(json::field("device_id", &T::device_id), json::field("connection_id", &T::connection_id),
                      json::field("generation", &T::generation), json::field("profile", &T::profile),
                      json::field("tenant_org", &T::tenant_org));
}

/// One line of the session report.
struct SaasSessionRow {
  Uuid session_id;
  std::optional<Uuid> technician_id;
  std::optional<std::string> technician_name;
  std::optional<std::string> technician_email;
  Uuid device_id;
  std::string device_name;
  std::uint32_t connection_id = 0;
  std::string started_at;
  std::optional<std::string> ended_at;
  std::int64_t duration_seconds = 0;
  std::string kind;
  bool colleague = false;
  std::optional<std::string> note;
};
constexpr auto json_record(json::Tag<SaasSessionRow>) {
  using T = SaasSessionRow;
  return json::record(json::field("session_id", &T::session_id), json::field("technician_id", &T::technician_id),
                      json::field("technician_name", &T::technician_name),
                      json::field("technician_email", &T::technician_email), json::field("device_id", &T::device_id),
                      json::field("device_name", &T::device_name), json::field("connection_id", &T::connection_id),
                      json::field("started_at", &T::started_at), json::field("ended_at", &T::ended_at),
                      json::field("duration_seconds", &T::duration_seconds), json::field("kind", &T::kind),
                      json::field("colleague", &T::colleague), json::field("note", &T::note));
}

inline constexpr Decoder<std::vector<SaasDevice>> decode_saas_device_rows = json::read;
inline constexpr Decoder<std::vector<SaasDevicePresence>> decode_saas_device_presence_rows = json::read;
inline constexpr Decoder<std::vector<SaasGroup>> decode_saas_group_rows = json::read;
inline constexpr Decoder<std::vector<SaasFavorite>> decode_saas_favorite_rows = json::read;
inline constexpr Decoder<std::vector<SaasRecentDevice>> decode_saas_recent_device_rows = json::read;
inline constexpr Decoder<std::vector<SaasEnrollment>> decode_saas_enrollment_rows = json::read;
inline constexpr Decoder<std::vector<SaasSessionRow>> decode_saas_session_rows = json::read;

inline constexpr Encoder<SaasDevice> encode_saas_device = append_record;
inline constexpr Encoder<SaasDevicePresence> encode_saas_device_presence = append_record;
inline constexpr Encoder<SaasGroup> encode_saas_group = append_record;
inline constexpr Encoder<SaasFavorite> encode_saas_favorite = append_record;
inline constexpr Encoder<SaasRecentDevice> encode_saas_recent_device = append_record;
inline constexpr Encoder<SaasEnrollment> encode_saas_enrollment = append_record;
inline constexpr Encoder<SaasSessionRow> encode_saas_session_row = append_record;

}  // namespace zelto::backend
