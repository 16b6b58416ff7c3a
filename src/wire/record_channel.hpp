#pragma once

#include <openssl/types.h>

#include <cstdint>
#include <memory>
#include <type_traits>
#include <utility>

#include "base/bytes.hpp"
#include "base/crypto.hpp"
#include "base/secret.hpp"
#include "wire/hello.hpp"
#include "wire/record_error.hpp"

namespace zelto::wire {

inline constexpr std::size_t max_record_plaintext = 4096;
/// The counter in front of a record and the tag behind it.
inline constexpr std::size_t record_overhead = 8 + 16;

/// The peer that a session was authenticated with. Both sides compute the same transcript hash.
struct AuthenticatedPeer {
  HelloContext context;
  Fingerprint own_fingerprint{};
  Fingerprint peer_fingerprint{};
  Digest transcript_hash{};
  Role own_role = Role::controller;
  bool operator==(const AuthenticatedPeer&) const = default;
};

/// One direction of a record channel: its key, and the counter that the next record carries.
class RecordCipher {
public:
  enum class Use { seal, open };

  RecordCipher(Use use, BytesView key, const Digest& binding, std::uint64_t first_counter = 0);

  std::uint64_t counter() const { return counter_; }
  void seal(BytesView plaintext, Bytes& record);
  void open(BytesView record, SecretBytes& plaintext);

private:
  struct FreeContext {
    void operator()(EVP_CIPHER_CTX* context) const;
  };
  /// Makes the context ready for the record with the current counter.
  bool start_record();

  std::unique_ptr<EVP_CIPHER_CTX, FreeContext> context_;
  Digest binding_;
  std::uint64_t counter_ = 0;
};

/// Seals what goes to the authenticated peer and opens what comes from it. Records are only good in their order, each
/// once: a record that was sealed and then not sent ends the channel. Use from one thread at a time.
class RecordChannel {
public:
  RecordChannel(const AuthenticatedPeer& peer, const Digest& binding, BytesView send_key, BytesView receive_key)
      : peer_(peer),
        sending_(RecordCipher::Use::seal, send_key, binding),
        receiving_(RecordCipher::Use::open, receive_key, binding) {}

  const AuthenticatedPeer& peer() const { return peer_; }

  /// Seals `plaintext` and hands the record to `enqueue`, which must put it in line at once and for good: first reserve
  /// the room, then call this, and do not wait in between. Throws `RecordChannelError` before anything was used up.
  template <class Enqueue>
  void seal_and_enqueue(BytesView plaintext, Enqueue&& enqueue) {
    static_assert(std::is_nothrow_invocable_v<Enqueue, Bytes&&>, "a sealed record cannot be taken back");
    Bytes record;
    seal(plaintext, record);
    enqueue(std::move(record));
  }

  /// Seals into a buffer that can be used again, for who sends the record before doing anything else. Throws
  /// `RecordChannelError`.
  void seal(BytesView plaintext, Bytes& record) { sending_.seal(plaintext, record); }

  /// Opens into a buffer that can be used again. Throws `RecordOpenError`, which leaves the channel as it was and
  /// `plaintext` empty.
  void open(BytesView record, SecretBytes& plaintext) { receiving_.open(record, plaintext); }

  /// The same for those who need no figures: throws `RecordChannelError`.
  void open_checked(BytesView record, SecretBytes& plaintext);

private:
  AuthenticatedPeer peer_;
  RecordCipher sending_;
  RecordCipher receiving_;
};

}  // namespace zelto::wire
