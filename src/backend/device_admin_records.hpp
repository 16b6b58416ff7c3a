#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "backend/record_codec.hpp"

// What an administrator sees of a company's devices.
namespace zelto::backend {

/// Everything but the device itself may be missing, as a service of another version may not know it.
struct AdminDevice {
  Uuid device_id;
  std::optional<std::uint32_t> connection_id;
  std::string name;
  std::string os;
  std::optional<Uuid> company_id;
  std::optional<std::string> company_name;
  std::optional<std::string> company_kind;
  std::optional<Uuid> tenant_id;
  std::optional<Uuid> group_id;
  std::optional<std::string> group_name;
  std::optional<std::string> note;
  std::optional<bool> favorite;
  std::optional<std::string> unattended_setting;
  std::optional<bool> unattended_default;
  std::optional<bool> unattended_allowed;
  std::optional<std::string> status;
  std::optional<std::string> last_seen;
  std::optional<std::string> online_since;
  std::optional<std::string> app_version;
  std::optional<std::string> platform;
  std::optional<std::string> version_seen_at;
  std::optional<Uuid> owner_id;
  std::optional<std::string> owner_name;
  std::optional<std::string> enrolled_at;
  std::optional<std::string> updated_at;
  std::optional<bool> can_admin;
};
constexpr auto json_record(json::Tag<AdminDevice>) {
  using T = AdminDevice;
  using json::defaulted;
  using json::field;
  return json::record(
      field("device_id", &T::device_id), field("connection_id", &T::connection_id, defaulted),
      field("name", &T::name, defaulted), field("os", &T::os, defaulted),
      field("company_id", &T::company_id, defaulted), field("company_name", &T::company_name, defaulted),
      field("company_kind", &T::company_kind, defaulted), field("tenant_id", &T::tenant_id, defaulted),
      field("group_id", &T::group_id, defaulted), field("group_name", &T::group_name, defaulted),
      field("note", &T::note, defaulted), field("favorite", &T::favorite, defaulted),
      field("unattended_setting", &T::unattended_setting, defaulted),
      field("unattended_default", &T::unattended_default, defaulted),
      field("unattended_allowed", &T::unattended_allowed, defaulted), field("status", &T::status, defaulted),
      field("last_seen", &T::last_seen, defaulted), field("online_since", &T::online_since, defaulted),
      field("app_version", &T::app_version, defaulted), field("platform", &T::platform, defaulted),
      field("version_seen_at", &T::version_seen_at, defaulted), field("owner_id", &T::owner_id, defaulted),
      field("owner_name", &T::owner_name, defaulted), field("enrolled_at", &T::enrolled_at, defaulted),
      field("updated_at", &T::updated_at, defaulted), field("can_admin", &T::can_admin, defaulted));
}

struct AdminRemoved {
  bool removed = false;
  Uuid device_id;
  std::optional<std::uint32_t> connection_id;
};
constexpr auto json_record(json::Tag<AdminRemoved>) {
  return json::record(json::field("removed", &AdminRemoved::removed),
                      json::field("device_id", &AdminRemoved::device_id),
                      json::field("connection_id", &AdminRemoved::connection_id, json::defaulted));
}

/// A person who may use a device while nobody sits at it.
struct AdminGrant {
  Uuid user_id;
  std::optional<std::string> name;
  std::optional<std::string> role;
  std::optional<Uuid> granted_by;
  std::optional<std::string> granted_at;
  std::optional<std::string> source;
};
constexpr auto json_record(json::Tag<AdminGrant>) {
  using T = AdminGrant;
  using json::defaulted;
  using json::field;
  return json::record(field("user_id", &T::user_id), field("name", &T::name, defaulted),
                      field("role", &T::role, defaulted), field("granted_by", &T::granted_by, defaulted),
                      field("granted_at", &T::granted_at, defaulted), field("source", &T::source, defaulted));
}

inline constexpr Decoder<std::vector<AdminDevice>> decode_admin_device_rows = json::read;
inline constexpr Decoder<AdminDevice> decode_admin_device = json::read;
inline constexpr Decoder<AdminRemoved> decode_admin_removed = json::read;
inline constexpr Decoder<std::vector<AdminGrant>> decode_admin_grant_rows = json::read;

}  // namespace zelto::backend
