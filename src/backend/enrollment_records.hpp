#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "backend/record_codec.hpp"
#include "base/crypto.hpp"

// Which computers the data service knows, and by which keys.
namespace zelto::backend {

/// Ties a device to the number by which it is called and to the key that proves it.
struct EnrollmentRow {
  Uuid device_id;
  std::uint32_t connection_id = 0;
  std::uint64_t generation = 0;  // counts the keys of the device
  std::string public_key;        // "\x" and hexadecimal digits
  std::optional<std::string> revoked_at;
};
constexpr auto json_record(json::Tag<EnrollmentRow>) {
  return json::record(
      json::field("device_id", &EnrollmentRow::device_id), json::field("connection_id", &EnrollmentRow::connection_id),
      json::field("generation", &EnrollmentRow::generation), json::field("public_key", &EnrollmentRow::public_key),
      json::field("revoked_at", &EnrollmentRow::revoked_at));
}

/// A computer of a personal account. The members of its enrolment stand in the same object as its own.
struct PersonalDevice {
  EnrollmentRow enrollment;
  std::string name;
  std::string os;
};

struct Named {
  std::string name;
};
constexpr auto json_record(json::Tag<Named>) {
  return json::record(json::field("name", &Named::name));
}

/// The answer to whether this computer is enrolled.
struct EnrollmentLookupRow {
  Uuid device_id;
  std::uint32_t connection_id = 0;
  Named devices;
};
constexpr auto json_record(json::Tag<EnrollmentLookupRow>) {
  return json::record(json::field("device_id", &EnrollmentLookupRow::device_id),
                      json::field("connection_id", &EnrollmentLookupRow::connection_id),
                      json::field("devices", &EnrollmentLookupRow::devices));
}

/// A device of a company, enrolled or not.
struct InventoryDevice {
  Uuid id;
  std::string name;
  std::string os;

  bool operator==(const InventoryDevice&) const = default;
};
constexpr auto json_record(json::Tag<InventoryDevice>) {
  return json::record(json::field("id", &InventoryDevice::id), json::field("name", &InventoryDevice::name),
                      json::field("os", &InventoryDevice::os));
}

using DirectoryDevice = InventoryDevice;

/// An enrolled device as the directory lists it.
struct DirectoryRow {
  Uuid device_id;
  std::uint32_t connection_id = 0;
  std::uint64_t generation = 0;
  DirectoryDevice devices;
};
constexpr auto json_record(json::Tag<DirectoryRow>) {
  return json::record(
      json::field("device_id", &DirectoryRow::device_id), json::field("connection_id", &DirectoryRow::connection_id),
      json::field("generation", &DirectoryRow::generation), json::field("devices", &DirectoryRow::devices));
}

/// The number that a computer gets for a single session of help. The rest is there when it is enrolled, too.
struct QuickRegistration {
  std::uint32_t connection_id = 0;
  std::optional<Uuid> device_id;
  std::optional<std::uint64_t> generation;
  std::optional<Uuid> profile;
  std::optional<Uuid> tenant;
};
constexpr auto json_record(json::Tag<QuickRegistration>) {
  return json::record(json::field("connection_id", &QuickRegistration::connection_id),
                      json::field("device_id", &QuickRegistration::device_id),
                      json::field("generation", &QuickRegistration::generation),
                      json::field("profile", &QuickRegistration::profile),
                      json::field("tenant", &QuickRegistration::tenant));
}

/// A computer's signed request to be removed. It waits in a file until the service has heard it.
struct SelfRemoval {
  Uuid device;
  std::uint32_t connection_id = 0;
  std::uint64_t generation = 0;
  std::uint64_t issued_at = 0;  // seconds since 1970
  Signature signature{};

  bool operator==(const SelfRemoval&) const = default;
};
constexpr auto json_record(json::Tag<SelfRemoval>) {
  return json::record(
      json::field("device", &SelfRemoval::device), json::field("connection_id", &SelfRemoval::connection_id),
      json::field("generation", &SelfRemoval::generation), json::field("issued_at", &SelfRemoval::issued_at),
      json::field("signature", &SelfRemoval::signature, json::as<json::HexDigits<64>>));
}

inline constexpr Decoder<std::vector<EnrollmentRow>> decode_enrollment_rows = json::read;
inline constexpr Decoder<EnrollmentRow> decode_enrollment_row = json::read;
std::vector<PersonalDevice> decode_personal_device_rows(BytesView body);
inline constexpr Decoder<std::vector<EnrollmentLookupRow>> decode_enrollment_lookup_rows = json::read;
inline constexpr Decoder<std::vector<DirectoryRow>> decode_directory_rows = json::read;
inline constexpr Decoder<std::vector<InventoryDevice>> decode_inventory_device_rows = json::read;
inline constexpr Decoder<QuickRegistration> decode_quick_registration = json::read;
inline constexpr Decoder<SelfRemoval> decode_self_removal = json::read;
inline constexpr Encoder<SelfRemoval> encode_self_removal = append_record;

}  // namespace zelto::backend
