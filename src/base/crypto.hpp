#pragma once

#include <openssl/types.h>

#include <array>
#include <cstdint>
#include <memory>
#include <optional>

#include "base/bytes.hpp"
#include "base/secret.hpp"

namespace zelto {

using Digest = std::array<std::uint8_t, 32>;
using PublicKey = std::array<std::uint8_t, 32>;
using Signature = std::array<std::uint8_t, 64>;
using Seed = SecretArray<32>;

void fill_random(std::span<std::uint8_t> bytes);

template <std::size_t N>
std::array<std::uint8_t, N> random_array() {
  std::array<std::uint8_t, N> bytes;
  fill_random(bytes);
  return bytes;
}

Digest sha256(BytesView bytes);

/// SHA-256 of bytes that come in pieces. Wipes what it still holds of them.
class Sha256 {
public:
  Sha256();
  Sha256(const Sha256& other);
  Sha256& operator=(Sha256 other) noexcept {
    context_.swap(other.context_);
    return *this;
  }

  Sha256& add(BytesView bytes);
  /// The digest of everything added so far; more can follow.
  Digest digest() const;

private:
  struct FreeContext {
    void operator()(EVP_MD_CTX* context) const;
  };
  std::unique_ptr<EVP_MD_CTX, FreeContext> context_;
};

/// An Ed25519 key pair. The signing half wipes itself.
class SigningKey {
public:
  explicit SigningKey(const Seed& seed);
  static SigningKey generate();

  const PublicKey& public_key() const { return public_key_; }
  const Seed& seed() const { return seed_; }
  Signature sign(BytesView message) const;

private:
  Seed seed_;
  SecretArray<64> expanded_;
  PublicKey public_key_;
};

/// True for a point on the curve that is neither of small order nor written in a second way.
bool is_sound_public_key(const PublicKey& key);

/// Strict Ed25519 verification; also false for a key that is not sound.
bool verify_signature(const PublicKey& key, BytesView message, const Signature& signature);

}  // namespace zelto
