#pragma once

#include <optional>

#include "base/crypto.hpp"
#include "base/secret.hpp"
#include "wire/hello.hpp"
#include "wire/record_channel.hpp"

namespace zelto::wire {

/// The own hello with the secret half of its fresh key. It serves for one derivation.
struct LocalHello {
  HelloContext context;
  Hello hello;
  SecretArray<32> secret;
};

/// Signs a hello with a fresh key. Throws `RecordChannelError` when the device key is not the one that the session
/// expects of this role.
LocalHello create_local_hello(const HelloContext& context, Role role, const SigningKey& device_key,
                              const Fingerprint& own_fingerprint);

/// The record channels of one session. Files and chat have their own, which their features take over.
struct SessionRecordKeys {
  RecordChannel control;
  std::optional<RecordChannel> bulk;
  std::optional<RecordChannel> chat;

  /// Both throw `RecordChannelError` when the channel was taken before.
  RecordChannel take_bulk_channel_keys();
  RecordChannel take_chat_channel_keys();
};

/// Checks the peer's hello and derives the keys that only these two devices can know. `expected_fingerprint` is that of
/// the certificate which the peer really presented. Throws `RecordChannelError` when anything does not fit.
SessionRecordKeys derive_record_channel_keys(LocalHello local, const Hello& peer,
                                             const Fingerprint& expected_fingerprint);

}  // namespace zelto::wire
