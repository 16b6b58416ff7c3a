#pragma once

#include <span>

#include "backend/staff_identity.hpp"
#include "registration/computer/verified_device.hpp"
#include "registration/sessions/peer_session_record.hpp"
#include "wire/server_message.hpp"

/// Who stands at the other side. Each check throws an `EngineError` when it is not who it should be.
namespace zelto::registration {

/// True when both tickets are of one device, enrolled for one account in the same way.
bool identity_matches_expected(const wire::DeviceTicket& ticket, const wire::DeviceTicket& expected);

/// Gives the key of the device with this connection ID, if it may have a session with a device of `account`. `is_host`
/// tells whether this computer is to be seen.
PublicKey verify_requester_identity(const wire::DeviceTicket& ticket, std::uint32_t connection_id,
                                    const backend::StaffIdentity& account, bool is_host,
                                    std::span<const PublicKey> authority_keys);

/// The same for somebody with whom the sides were switched.
PublicKey verify_switched_side_identity(const wire::DeviceTicket& ticket, std::uint32_t connection_id,
                                        const wire::DeviceTicket& known, std::span<const PublicKey> authority_keys);

/// One of the two, as the session was begun.
PublicKey verify_peer_identity(const wire::DeviceTicket& ticket, const PeerSessionRecord& record,
                               const VerifiedDevice& own);

/// The key of somebody who asks for a session with this computer, if the signed identity is sound and theirs.
std::optional<PublicKey> verified_key(const wire::server::Consent& request, const VerifiedDevice& own);

/// Two tickets and the number with which the service announces an accepted session.
struct SessionProof {
  Uuid session;
  std::array<std::uint8_t, 32> nonce{};
  wire::DeviceTicket controller;
  wire::DeviceTicket host;
};

/// Checks a colleague who is to see this computer, and takes over the new ticket. Gives what binds the session to both.
Digest verify_colleague_identity(PeerSessionRecord& record, const SessionProof& proof, BootInstant now,
                                 const wire::DeviceTicket& own_ticket, const backend::StaffIdentity& account,
                                 std::span<const PublicKey> authority_keys);

}  // namespace zelto::registration
