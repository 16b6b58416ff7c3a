/*
 * Signs a device's statements about itself and checks the tickets that an authority issues for
 * devices. The three signers refuse a malformed challenge before the key is used; two of them
 * share one path and differ only in the purpose that goes into the signed message. The check of a
 * ticket applies the same rules to the identity inside it, then looks at lifetime, key and
 * signature, and answers false where the signers throw.
 */
#include "wire/device_proof.hpp"

#include <algorithm>

#include "wire/record_error.hpp"
#include "wire/signed_bytes.hpp"

namespace zelto::wire {
namespace {

constexpr std::size_t max_authority_keys = 4;
constexpr std::uint64_t allowed_clock_difference = 300;  // in seconds; many clocks are set right once a week

// An absent tenant is fine, a nil one is not. The connection number has exactly nine digits, so
// 99,999,999 and 1,000,000,000 both fail.
bool is_well_formed(const DeviceLoginChallenge& challenge) {
  return challenge.nonce != decltype(challenge.nonce){} && !challenge.device.is_nil() && !challenge.profile.is_nil() &&
         !(challenge.tenant && challenge.tenant->is_nil()) && challenge.connection_id >= 100'000'000 &&
         challenge.connection_id <= 999'999'999 && challenge.generation != 0;
}

void require_well_formed(const DeviceLoginChallenge& challenge) {
  if (!is_well_formed(challenge)) throw RecordChannelError(RecordChannelError::Reason::peer_authentication_failed);
}

TicketProof sign_proof(const DeviceLoginChallenge& challenge, std::uint64_t issued_at, DeviceProof purpose,
                       const SigningKey& device_key) {
  require_well_formed(challenge);
  return {challenge, issued_at, device_key.sign(build_device_proof_message(challenge, issued_at, purpose))};
}

/// In seconds; 0 for tickets that are never valid.
std::uint64_t longest_lifetime(const DeviceTicket& ticket) {
  if (ticket.version == 1) return 900;
  if (ticket.version == startup_host_ticket && !ticket.staff) return 120;
  return 0;
}

// The order of the tests keeps the unsigned subtractions from wrapping. The clock allowance helps
// only at the start: a ticket issued at now + 300 can pass, one that expires at now cannot.
bool is_within_lifetime(const DeviceTicket& ticket, std::uint64_t now) {
  const bool already_issued = ticket.issued_at <= now || ticket.issued_at - now <= allowed_clock_difference;
  return already_issued && ticket.issued_at < ticket.expires_at && now < ticket.expires_at &&
         ticket.expires_at - ticket.issued_at <= longest_lifetime(ticket);
}

}  // namespace

TicketProof sign_startup_proof_preimage(const DeviceLoginChallenge& challenge, std::uint64_t issued_at,
                                        const SigningKey& device_key) {
  return sign_proof(challenge, issued_at, DeviceProof::unattended_startup, device_key);
}

TicketProof sign_delegation_request_preimage(const DeviceLoginChallenge& challenge, std::uint64_t issued_at,
                                             const SigningKey& device_key) {
  return sign_proof(challenge, issued_at, DeviceProof::delegation_request, device_key);
}

Signature sign_enrolled_device_login_preimage(const DeviceLoginChallenge& challenge, const SigningKey& device_key) {
  require_well_formed(challenge);
  return device_key.sign(build_enrolled_device_login(challenge));
}

bool verify_device_ticket(const DeviceTicket& ticket, std::span<const PublicKey> authority_keys, std::uint64_t now) {
  // A ticket is either for staff or for a tenant: both together and neither are refused.
  if (!is_well_formed(ticket.identity) || ticket.identity.tenant.has_value() == ticket.staff) return false;
  if (!is_within_lifetime(ticket, now) || !is_sound_public_key(ticket.public_key)) return false;
  // More than four keys refuse the ticket even if the right one is among them.
  if (authority_keys.empty() || authority_keys.size() > max_authority_keys) return false;

  Signature signature;
  // The ticket can hold a signature of another length, but the copy below needs exactly the fixed
  // size.
  if (ticket.signature.size() != signature.size()) return false;
  std::ranges::copy(ticket.signature, signature.begin());
  const Bytes message = build_peer_identity_transcript(ticket);
  return std::ranges::any_of(authority_keys,
                             [&](const PublicKey& key) { return verify_signature(key, message, signature); });
}

}  // namespace zelto::wire
