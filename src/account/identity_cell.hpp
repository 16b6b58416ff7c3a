#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "account/device_identity.hpp"
#include "async/mutex.hpp"
#include "base/crypto.hpp"
#include "base/json.hpp"
#include "wire/device_ticket.hpp"
#include "wire/record_keys.hpp"

namespace zelto::account {

/// The identity that an engine or one of its registrations signs with; none until it is loaded.
using IdentityCell = async::Guarded<std::optional<DeviceIdentity>>;

/// What the application shows of an identity.
struct IdentitySummary {
  std::string public_key;
  std::string storage = "Windows user DPAPI";
  bool enrolled = false;
};
constexpr auto json_record(json::Tag<IdentitySummary>) {
  return json::record(json::field("public_key", &IdentitySummary::public_key),
                      json::field("storage", &IdentitySummary::storage),
                      json::field("enrolled", &IdentitySummary::enrolled));
}

/// Puts the identity of this computer into an empty cell, and gives what the cell holds then. Blocks.
DeviceIdentity ensure_device_identity_loaded(IdentityCell& cell, bool create);

IdentitySummary open_device_identity(IdentityCell& cell, bool create);

/// The identity to sign with; the sentence is for a cell that holds none.
DeviceIdentity current_device_identity(IdentityCell& cell,
                                       const char* sentence_when_none = "Load the saved device identity first");

/// Signs what this computer asks of the identity authority: a ticket for a signed-in person, or for always-on hosting.
wire::TicketProof sign_device_delegation_request(IdentityCell& cell, const wire::DeviceLoginChallenge& challenge,
                                                 std::uint64_t issued_at);
wire::TicketProof sign_unattended_startup_proof(IdentityCell& cell, const wire::DeviceLoginChallenge& challenge,
                                                std::uint64_t issued_at);

/// The first words of this computer to the peer of a session. Throws `RecordChannelError` when the session expects
/// another key of this role.
wire::LocalHello sign_peer_hello(IdentityCell& cell, const wire::HelloContext& context, wire::Role role,
                                 const wire::Fingerprint& own_fingerprint);

/// Signs the request by which this computer leaves its company, and nothing else.
Signature sign_device_self_removal(IdentityCell& cell, std::string_view text);

}  // namespace zelto::account
