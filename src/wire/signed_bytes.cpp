/*
 * Builds the byte strings that get signed or hashed, each opened by begin() with the deployment's
 * label for its purpose. Larger strings embed smaller ones whole: a ticket's transcript contains
 * the device login, its digest covers the transcript and signature, and the session binding covers
 * the digests of both tickets. Changing the order or width of a field therefore changes every
 * value built on top of it.
 */
#include "wire/signed_bytes.hpp"

#include <string_view>

#include "base/deployment.hpp"

namespace zelto::wire {
namespace {

constexpr std::size_t longest_string = 233;

const ContextLabels& labels() {
  return deployment().labels;
}

/// Begins a byte string with the label of its purpose.
ByteWriter<Bytes> begin(Bytes& bytes, std::string_view label) {
  // The writer appends to the caller's bytes, so the chained calls fill the string that the caller
  // returns.
  bytes.reserve(longest_string);
  ByteWriter out(bytes);
  out.text(label).u8(0);
  return out;
}

}  // namespace

// A missing tenant is written as flag 0 and a default Uuid. The width stays the same, and the flag
// keeps it distinct from a tenant that is present.
Bytes build_enrolled_device_login(const DeviceLoginChallenge& challenge) {
  Bytes bytes;
  begin(bytes, labels().enrolled_device_login)
      .bytes(challenge.nonce)
      .bytes(challenge.device.bytes)
      .bytes(challenge.profile.bytes)
      .u8(challenge.tenant ? 1 : 0)
      .bytes(challenge.tenant.value_or(Uuid{}).bytes)
      .u32(challenge.connection_id)
      .u64(challenge.generation);
  return bytes;
}

Bytes build_device_proof_message(const DeviceLoginChallenge& challenge, std::uint64_t issued_at, DeviceProof purpose) {
  Bytes bytes;
  begin(bytes, purpose == DeviceProof::unattended_startup ? labels().unattended_startup_proof
                                                          : labels().device_delegation_request)
      .u64(issued_at)
      .bytes(build_enrolled_device_login(challenge));
  return bytes;
}

Bytes build_peer_identity_transcript(const DeviceTicket& ticket) {
  Bytes bytes;
  begin(bytes, labels().delegated_identity)
      .u16(ticket.version)
      .bytes(build_enrolled_device_login(ticket.identity))
      .bytes(ticket.public_key)
      .u8(ticket.staff ? 1 : 0)
      .u64(ticket.issued_at)
      .u64(ticket.expires_at);
  return bytes;
}

Digest device_ticket_digest(const DeviceTicket& ticket) {
  return Sha256().add(build_peer_identity_transcript(ticket)).add(ticket.signature).digest();
}

// The order of the tickets counts: swapping controller and host gives another digest.
Digest attended_session_binding_digest(const Uuid& session, const std::array<std::uint8_t, 32>& nonce,
                                       const DeviceTicket& controller, const DeviceTicket& host) {
  Bytes bytes;
  begin(bytes, labels().attended_session)
      .bytes(session.bytes)
      .bytes(nonce)
      .bytes(device_ticket_digest(controller))
      .bytes(device_ticket_digest(host));
  return sha256(bytes);
}

Bytes build_control_transcript(const HelloContext& context) {
  Bytes bytes;
  begin(bytes, labels().control).bytes(context.session_binding).bytes(context.controller_key).bytes(context.host_key);
  return bytes;
}

// The role byte makes the message of one side differ from that of the other, even with equal
// remaining fields.
Bytes build_control_signature_message(const HelloContext& context, const Hello& hello) {
  Bytes bytes = build_control_transcript(context);
  ByteWriter(bytes).u8(static_cast<std::uint8_t>(hello.role)).bytes(hello.ephemeral).bytes(hello.dtls_fingerprint);
  return bytes;
}

}  // namespace zelto::wire
