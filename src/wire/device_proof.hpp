#pragma once

#include <cstdint>
#include <span>

#include "base/crypto.hpp"
#include "wire/device_ticket.hpp"

namespace zelto::wire {

// The signers throw `RecordChannelError` for a challenge that names no sound device.

/// For always-on hosting, which works without a signed-in person.
TicketProof sign_startup_proof_preimage(const DeviceLoginChallenge& challenge, std::uint64_t issued_at,
                                        const SigningKey& device_key);
/// For a ticket under the signed-in account.
TicketProof sign_delegation_request_preimage(const DeviceLoginChallenge& challenge, std::uint64_t issued_at,
                                             const SigningKey& device_key);
/// The answer to the connection service's challenge.
Signature sign_enrolled_device_login_preimage(const DeviceLoginChallenge& challenge, const SigningKey& device_key);

/// True when one of the authority's keys signed the ticket and it is valid at `now`, in seconds since 1970. Only then
/// may its public key stand for the device.
[[nodiscard]] bool verify_device_ticket(const DeviceTicket& ticket, std::span<const PublicKey> authority_keys,
                                        std::uint64_t now);

}  // namespace zelto::wire
