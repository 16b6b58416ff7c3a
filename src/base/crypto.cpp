#include "base/crypto.hpp"

#include <openssl/evp.h>
#include <sodium.h>

#include <cstdlib>
#include <new>

namespace zelto {
namespace {

/// Picks the fastest implementations when the library is loaded. Without randomness nothing later would be safe.
[[maybe_unused]] const bool sodium_ready = [] {
  if (sodium_init() < 0) std::abort();
  return true;
}();

/// Digests fail only when there is no memory.
void check(bool is_done) {
  if (!is_done) throw std::bad_alloc();
}

}  // namespace

void fill_random(std::span<std::uint8_t> bytes) {
  randombytes_buf(bytes.data(), bytes.size());
}

Digest sha256(BytesView bytes) {
  return Sha256().add(bytes).digest();
}

void Sha256::FreeContext::operator()(EVP_MD_CTX* context) const {
  EVP_MD_CTX_free(context);
}

// OpenSSL uses the processor's own instructions for this, which makes it six times as fast as libsodium.
Sha256::Sha256() : context_(EVP_MD_CTX_new()) {
  static const EVP_MD* const algorithm = EVP_MD_fetch(nullptr, "SHA256", nullptr);
  check(context_ && EVP_DigestInit_ex2(context_.get(), algorithm, nullptr) == 1);
}

Sha256::Sha256(const Sha256& other) : context_(EVP_MD_CTX_new()) {
  check(context_ && EVP_MD_CTX_copy_ex(context_.get(), other.context_.get()) == 1);
}

Sha256& Sha256::add(BytesView bytes) {
  check(EVP_DigestUpdate(context_.get(), bytes.data(), bytes.size()) == 1);
  return *this;
}

Digest Sha256::digest() const {
  const Sha256 copy = *this;
  Digest digest;
  check(EVP_DigestFinal_ex(copy.context_.get(), digest.data(), nullptr) == 1);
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
