#include "base/crypto.hpp"

#include <sodium.h>

#include <cstdlib>

namespace zelto {
namespace {

/// Picks the fastest implementations when the library is loaded. Without randomness nothing later would be safe.
[[maybe_unused]] const bool sodium_ready = [] {
  if (sodium_init() < 0) std::abort();
  return true;
}();

}  // namespace

void fill_random(std::span<std::uint8_t> bytes) {
  randombytes_buf(bytes.data(), bytes.size());
}

Digest sha256(BytesView bytes) {
  Digest digest;
  crypto_hash_sha256(digest.data(), bytes.data(), bytes.size());
  return digest;
}

Sha256::Sha256() {
  crypto_hash_sha256_init(&state_);
}

Sha256& Sha256::add(BytesView bytes) {
  crypto_hash_sha256_update(&state_, bytes.data(), bytes.size());
  return *this;
}

Digest Sha256::digest() const {
  Sha256 copy = *this;
  Digest digest;
  crypto_hash_sha256_final(&copy.state_, digest.data());
  return digest;
}

SigningKey::SigningKey(const Seed& seed) : seed_(seed) {
  crypto_sign_seed_keypair(public_key_.data(), expanded_.data(), seed_.data());
}

SigningKey SigningKey::generate() {
  std::array<std::uint8_t, 32> random = random_array<32>();
  const Seed seed(random);
  wipe(random);
  return SigningKey(seed);
}

Signature SigningKey::sign(BytesView message) const {
  Signature signature;
  crypto_sign_detached(signature.data(), nullptr, message.data(), message.size(), expanded_.data());
  return signature;
}

bool is_sound_public_key(const PublicKey& key) {
  return crypto_core_ed25519_is_valid_point(key.data()) == 1;
}

bool verify_signature(const PublicKey& key, BytesView message, const Signature& signature) {
  return is_sound_public_key(key) &&
         crypto_sign_verify_detached(signature.data(), message.data(), message.size(), key.data()) == 0;
}

}  // namespace zelto
