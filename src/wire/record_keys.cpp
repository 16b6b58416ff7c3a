/*
 * Makes the signed hello of one side and turns two hellos into three encrypted channels.
 * `create_local_hello` comes first on each side. Once the hellos are exchanged,
 * `derive_record_channel_keys` checks the peer, computes the shared secret and expands it under a
 * different label for each channel. A hash over the context and both hellos goes into every key,
 * so two sides that saw different handshakes cannot read each other. Failed checks all give the
 * same error, which does not tell which one it was.
 */
#include "wire/record_keys.hpp"

#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <openssl/kdf.h>
#include <openssl/params.h>
#include <sodium.h>

#include <memory>
#include <string_view>
#include <utility>

#include "base/deployment.hpp"
#include "wire/signed_bytes.hpp"

namespace zelto::wire {
namespace {

using Reason = RecordChannelError::Reason;

bool is_zero(BytesView bytes) {
  // Looks at every byte in constant time, whatever the values are.
  return sodium_is_zero(bytes.data(), bytes.size()) == 1;
}

/// The same on both sides: the order goes by role, not by who computes it.
Digest transcript_hash(const HelloContext& context, const Hello& one, const Hello& another) {
  // When the host computes this, `one` is its own hello and the two are swapped, so both sides
  // hash the controller's message first.
  const bool in_order = one.role == Role::controller;
  return Sha256()
      .add(build_control_transcript(context))
      .add(build_control_signature_message(context, in_order ? one : another))
      .add(build_control_signature_message(context, in_order ? another : one))
      .digest();
}

/// HKDF with SHA-256, extract and expand in one.
void expand(BytesView secret, const Digest& salt, std::string_view purpose, SecretArray<64>& keys) {
  const std::unique_ptr<EVP_KDF, decltype(&EVP_KDF_free)> algorithm(EVP_KDF_fetch(nullptr, "HKDF", nullptr),
                                                                    EVP_KDF_free);
  const std::unique_ptr<EVP_KDF_CTX, decltype(&EVP_KDF_CTX_free)> context(EVP_KDF_CTX_new(algorithm.get()),
                                                                          EVP_KDF_CTX_free);
  // The parameters are only read, whatever their types say.
  const auto octets = [](const char* name, BytesView bytes) {
    return OSSL_PARAM_construct_octet_string(name, const_cast<std::uint8_t*>(bytes.data()), bytes.size());
  };
  // OpenSSL takes a pointer to writable characters here, so this is an array and not a literal.
  // The length 0 below makes it measure the string itself.
  char digest[] = "SHA256";
  const OSSL_PARAM parameters[] = {
      OSSL_PARAM_construct_utf8_string(OSSL_KDF_PARAM_DIGEST, digest, 0),
      octets(OSSL_KDF_PARAM_KEY, secret),
      octets(OSSL_KDF_PARAM_SALT, salt),
      octets(OSSL_KDF_PARAM_INFO, as_bytes(purpose)),
      OSSL_PARAM_construct_end(),
  };
  if (!context || EVP_KDF_derive(context.get(), keys.data(), keys.size(), parameters) != 1) {
    throw RecordChannelError(Reason::peer_authentication_failed);
  }
}

RecordChannel make_channel(const AuthenticatedPeer& peer, BytesView secret, std::string_view purpose,
                           const Digest& binding) {
  SecretArray<64> keys;
  expand(secret, peer.transcript_hash, purpose, keys);
  // The first 32 bytes protect what the controller sends and the last 32 what the host sends.
  // Going by role makes one side's sending key the other side's receiving key.
  const BytesView from_controller = BytesView(keys).first(32);
  const BytesView from_host = BytesView(keys).last(32);
  return peer.own_role == Role::controller ? RecordChannel(peer, binding, from_controller, from_host)
                                           : RecordChannel(peer, binding, from_host, from_controller);
}

RecordChannel take(std::optional<RecordChannel>& channel) {
  if (!channel) throw RecordChannelError(Reason::key_exhausted);
  // Empties the slot as it hands the channel out. A second channel from the same key would count
  // from 0 again and repeat nonces.
  return *std::exchange(channel, std::nullopt);
}

}  // namespace

LocalHello create_local_hello(const HelloContext& context, Role role, const SigningKey& device_key,
                              const Fingerprint& own_fingerprint) {
  // Refuses here what the peer would refuse anyway: a key that is not the one the context names
  // for this role, or a missing certificate. A session binding of zeros would tie the hello to no
  // session.
  if (device_key.public_key() != context.key_of(role) || is_zero(own_fingerprint) || is_zero(context.session_binding)) {
    throw RecordChannelError(Reason::peer_authentication_failed);
  }
  LocalHello local{.context = context, .hello = {.role = role, .dtls_fingerprint = own_fingerprint}, .secret = {}};
  fill_random({local.secret.data(), local.secret.size()});
  crypto_scalarmult_base(local.hello.ephemeral.data(), local.secret.data());
  // Comes last because the signature is made over the hello, whose ephemeral key must already be
  // in place.
  local.hello.signature = device_key.sign(build_control_signature_message(context, local.hello));
  return local;
}

SessionRecordKeys derive_record_channel_keys(LocalHello local, const Hello& peer,
                                             const Fingerprint& expected_fingerprint) {
  const Role own_role = local.hello.role;
  SecretArray<32> shared;
  // The order matters: the peer's ephemeral key is used only after its signature was verified with
  // the device key that the context expects. The role check keeps a side from accepting its own
  // hello sent back to it. `crypto_scalarmult` fails when the result is all zeros, as with an
  // ephemeral key of zeros, where the secret would be known to everyone.
  const bool authentic = peer.role != own_role && peer.dtls_fingerprint == expected_fingerprint &&
                         !is_zero(expected_fingerprint) &&
                         verify_signature(local.context.key_of(peer.role),
                                          build_control_signature_message(local.context, peer), peer.signature) &&
                         crypto_scalarmult(shared.data(), local.secret.data(), peer.ephemeral.data()) == 0;
  if (!authentic) throw RecordChannelError(Reason::peer_authentication_failed);

  const AuthenticatedPeer record{.context = local.context,
                                 .own_fingerprint = local.hello.dtls_fingerprint,
                                 .peer_fingerprint = peer.dtls_fingerprint,
                                 .transcript_hash = transcript_hash(local.context, local.hello, peer),
                                 .own_role = own_role};
  // Both sides get the same value, as the transcript hash and the labels are the same. It is
  // authenticated with each record and so ties it to this session and this channel.
  const auto binding = [&](std::string_view label) {
    return Sha256().add(record.transcript_hash).add(as_bytes(label)).digest();
  };
  const ContextLabels& labels = deployment().labels;
  // The control channel is bound to the transcript hash itself, the other two to a hash of it with
  // their own label.
  return {.control = make_channel(record, shared, labels.control_record_keying, record.transcript_hash),
          .bulk = make_channel(record, shared, labels.bulk_record_direction_keys, binding(labels.bulk_records)),
          .chat = make_channel(record, shared, labels.chat_record_direction_keys, binding(labels.chat_records))};
}

RecordChannel SessionRecordKeys::take_bulk_channel_keys() {
  return take(bulk);
}

RecordChannel SessionRecordKeys::take_chat_channel_keys() {
  return take(chat);
}

}  // namespace zelto::wire
