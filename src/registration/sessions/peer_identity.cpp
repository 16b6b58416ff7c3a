#include "registration/sessions/peer_identity.hpp"

#include "base/error.hpp"
#include "wire/device_proof.hpp"
#include "wire/signed_bytes.hpp"

namespace zelto::registration {
namespace {

void verify_proof(const wire::DeviceTicket& ticket, std::span<const PublicKey> authority_keys) {
  require(wire::verify_device_ticket(ticket, authority_keys, unix_time_now()),
          "The remote identity authority proof is invalid or expired");
}

}  // namespace

bool identity_matches_expected(const wire::DeviceTicket& ticket, const wire::DeviceTicket& expected) {
  wire::DeviceLoginChallenge identity = ticket.identity;
  identity.nonce = expected.identity.nonce;
  return identity == expected.identity && ticket.version == expected.version &&
         ticket.public_key == expected.public_key && ticket.staff == expected.staff;
}

PublicKey verify_requester_identity(const wire::DeviceTicket& ticket, std::uint32_t connection_id,
                                    const backend::StaffIdentity& account, bool is_host,
                                    std::span<const PublicKey> authority_keys) {
  verify_proof(ticket, authority_keys);
  require(ticket.identity.connection_id == connection_id,
          "The verified remote identity does not match this connection ID");
  require(!is_host || ticket.version != wire::startup_host_ticket, "An unattended host cannot request a connection");
  const bool is_of_one_company = account.organization && account.organization == ticket.identity.tenant;
  const bool controller_is_staff = is_host ? ticket.staff : account.is_staff;
  require(is_of_one_company || controller_is_staff, "This peer is not authorized to request this connection");
  return ticket.public_key;
}

std::optional<PublicKey> verified_key(const wire::server::Consent& request, const VerifiedDevice& own) {
  const auto& ticket = request.requester_identity;
  if (!ticket || ticket->identity.profile != request.requester) return std::nullopt;
  try {
    return verify_requester_identity(*ticket, request.requester_connection, own.enrollment.identity, true,
                                     own.authority_keys);
  } catch (const EngineError&) {
    return std::nullopt;
  }
}

PublicKey verify_switched_side_identity(const wire::DeviceTicket& ticket, std::uint32_t connection_id,
                                        const wire::DeviceTicket& known, std::span<const PublicKey> authority_keys) {
  verify_proof(ticket, authority_keys);
  require(ticket.identity.connection_id == connection_id && identity_matches_expected(ticket, known),
          "The other side changed while switching sides");
  return ticket.public_key;
}

PublicKey verify_peer_identity(const wire::DeviceTicket& ticket, const PeerSessionRecord& record,
                               const VerifiedDevice& own) {
  if (!record.switched_sides) {
    return verify_requester_identity(ticket, record.peer_connection_id, own.enrollment.identity, record.is_host,
                                     own.authority_keys);
  }
  require(record.peer_ticket.has_value(), "The other side was not verified");
  return verify_switched_side_identity(ticket, record.peer_connection_id, *record.peer_ticket, own.authority_keys);
}

Digest verify_colleague_identity(PeerSessionRecord& record, const SessionProof& proof, BootInstant now,
                                 const wire::DeviceTicket& own_ticket, const backend::StaffIdentity& account,
                                 std::span<const PublicKey> authority_keys) {
  const bool has_consent = record.renewed_within_30s(now) && !record.grants.source.empty() && !record.binding;
  require(has_consent && proof.nonce != decltype(proof.nonce){}, "The colleague has no current local consent");
  require(wire::verify_device_ticket(proof.host, authority_keys, unix_time_now()),
          "The local session identity is invalid or expired");
  require(identity_matches_expected(proof.host, own_ticket), "The colleague's session does not belong to this device");
  const PublicKey key =
      verify_requester_identity(proof.controller, record.peer_connection_id, account, true, authority_keys);
  const bool is_known = !record.peer_ticket || identity_matches_expected(proof.controller, *record.peer_ticket);
  require(key == record.verified_peer && is_known, "The colleague's identity changed");
  record.set_peer_ticket(proof.controller);
  return wire::attended_session_binding_digest(proof.session, proof.nonce, proof.controller, proof.host);
}

}  // namespace zelto::registration
