/*
 * Keeps one device identity in a shared cell and signs with it for each purpose that this computer
 * has. The cell has to be filled through ensure_device_identity_loaded first, because the signing
 * functions only read it and throw when it is empty. They take a copy under the lock and sign with
 * that copy afterwards, so the lock isn't held while a signature is made.
 */
#include "account/identity_cell.hpp"

#include "base/deployment.hpp"
#include "base/encoding.hpp"
#include "base/error.hpp"
#include "wire/device_proof.hpp"

namespace zelto::account {
namespace {

constexpr const char* broken = "Device identity state unavailable";

// The copy is finished before the temporary lock ends with the statement, so the caller never
// refers into the cell.
std::optional<DeviceIdentity> loaded_identity(IdentityCell& cell) {
  return *cell.lock(broken);
}

}  // namespace

DeviceIdentity ensure_device_identity_loaded(IdentityCell& cell, bool create) {
  if (const auto identity = loaded_identity(cell)) return *identity;
  // The lock is free meanwhile, since nobody who signs should wait for the disk.
  const DeviceIdentity identity = load_or_create_identity(IdentityKind::device(), create);
  // Two callers may both have found the cell empty and loaded. The first to arrive here fills it;
  // the later one drops what it loaded and returns the stored identity. If loading throws, the
  // cell stays empty and a later call tries again.
  const auto held = cell.lock(broken);
  if (!*held) *held = identity;
  return **held;
}

IdentitySummary open_device_identity(IdentityCell& cell, bool create) {
  return {.public_key = to_hex(ensure_device_identity_loaded(cell, create).public_key())};
}

DeviceIdentity current_device_identity(IdentityCell& cell, const char* sentence_when_none) {
  const auto identity = loaded_identity(cell);
  if (!identity) throw EngineError(sentence_when_none);
  return *identity;
}

wire::TicketProof sign_device_delegation_request(IdentityCell& cell, const wire::DeviceLoginChallenge& challenge,
                                                 std::uint64_t issued_at) {
  return wire::sign_delegation_request_preimage(challenge, issued_at, current_device_identity(cell));
}

wire::TicketProof sign_unattended_startup_proof(IdentityCell& cell, const wire::DeviceLoginChallenge& challenge,
                                                std::uint64_t issued_at) {
  return wire::sign_startup_proof_preimage(challenge, issued_at, current_device_identity(cell));
}

wire::LocalHello sign_peer_hello(IdentityCell& cell, const wire::HelloContext& context, wire::Role role,
                                 const wire::Fingerprint& own_fingerprint) {
  return wire::create_local_hello(context, role, current_device_identity(cell), own_fingerprint);
}

Signature sign_device_self_removal(IdentityCell& cell, std::string_view text) {
  // The line break is part of the test, so a first line that merely begins with the label is
  // refused.
  if (!text.starts_with(deployment().labels.self_removal + "\n")) {
    throw EngineError("Only a self-removal request can be signed here");
  }
  return current_device_identity(cell).sign(as_bytes(text));
}

}  // namespace zelto::account
