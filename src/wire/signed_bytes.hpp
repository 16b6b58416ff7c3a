#pragma once

#include <array>
#include <cstdint>

#include "base/bytes.hpp"
#include "base/crypto.hpp"
#include "base/uuid.hpp"
#include "wire/device_ticket.hpp"
#include "wire/hello.hpp"

namespace zelto::wire {

// What is signed and hashed is never a text form but one of these byte strings: a label that names the purpose, a zero
// byte, then every field at its fixed width.

/// What a device asks the identity authority for.
enum class DeviceProof { unattended_startup, delegation_request };

Bytes build_enrolled_device_login(const DeviceLoginChallenge& challenge);
Bytes build_device_proof_message(const DeviceLoginChallenge& challenge, std::uint64_t issued_at, DeviceProof purpose);

/// What the identity authority signs when it issues a ticket.
Bytes build_peer_identity_transcript(const DeviceTicket& ticket);
Digest device_ticket_digest(const DeviceTicket& ticket);

/// Ties an accepted session to its two devices: any other session, nonce or ticket gives another value.
Digest attended_session_binding_digest(const Uuid& session, const std::array<std::uint8_t, 32>& nonce,
                                       const DeviceTicket& controller, const DeviceTicket& host);

Bytes build_control_transcript(const HelloContext& context);

/// What a peer signs in its hello. The signature itself is left out.
Bytes build_control_signature_message(const HelloContext& context, const Hello& hello);

}  // namespace zelto::wire
