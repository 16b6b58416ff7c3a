#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

#include "base/bytes.hpp"
#include "base/crypto.hpp"
#include "base/json.hpp"
#include "base/uuid.hpp"

namespace zelto::wire {

/// Who a registered device is, for one login.
struct DeviceLoginChallenge {
  std::array<std::uint8_t, 32> nonce{};
  Uuid device;
  /// The person under whom the device is registered.
  Uuid profile;
  /// The company that the device belongs to, if any.
  std::optional<Uuid> tenant;
  std::uint32_t connection_id = 0;
  std::uint64_t generation = 0;
  bool operator==(const DeviceLoginChallenge&) const = default;
};
constexpr auto json_record(json::Tag<DeviceLoginChallenge>) {
  return json::strict_record(json::field("nonce", &DeviceLoginChallenge::nonce),
                             json::field("device", &DeviceLoginChallenge::device, json::as<json::UuidBytes>),
                             json::field("profile", &DeviceLoginChallenge::profile, json::as<json::UuidBytes>),
                             json::field("tenant", &DeviceLoginChallenge::tenant, json::as<json::UuidBytes>),
                             json::field("connection_id", &DeviceLoginChallenge::connection_id),
                             json::field("generation", &DeviceLoginChallenge::generation));
}

/// The `version` of a ticket for always-on hosting, which works without a signed-in person.
constexpr std::uint16_t startup_host_ticket = 2;

/// The identity authority's word for a device. Times are seconds since 1970.
struct DeviceTicket {
  std::uint16_t version = 0;
  DeviceLoginChallenge identity;
  PublicKey public_key{};
  bool staff = false;
  std::uint64_t issued_at = 0;
  std::uint64_t expires_at = 0;
  Bytes signature;
  bool operator==(const DeviceTicket&) const = default;
};
constexpr auto json_record(json::Tag<DeviceTicket>) {
  return json::strict_record(
      json::field("version", &DeviceTicket::version), json::field("identity", &DeviceTicket::identity),
      json::field("public_key", &DeviceTicket::public_key), json::field("staff", &DeviceTicket::staff),
      json::field("issued_at", &DeviceTicket::issued_at), json::field("expires_at", &DeviceTicket::expires_at),
      json::field("signature", &DeviceTicket::signature));
}

/// A device's own signed statement, with which it asks the identity authority for a ticket.
struct TicketProof {
  DeviceLoginChallenge challenge;
  std::uint64_t issued_at = 0;
  Signature signature{};
  bool operator==(const TicketProof&) const = default;
};
constexpr auto json_record(json::Tag<TicketProof>) {
  return json::strict_record(json::field("challenge", &TicketProof::challenge),
                             json::field("issued_at", &TicketProof::issued_at),
                             json::field("signature", &TicketProof::signature));
}

/// The token with which a registration presents its ticket to the connection service. Nothing for a ticket that the
/// service would refuse for its size.
std::optional<std::string> encode_delegated_authorization(const DeviceTicket& ticket);

}  // namespace zelto::wire
