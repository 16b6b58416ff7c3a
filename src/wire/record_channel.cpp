/*
 * Seals and opens records with AES-256-GCM, laid out as an eight-byte counter, the ciphertext and
 * a tag. Each cipher holds one key and one counter, and both ends must start from the same counter
 * and binding. The counter makes the nonce, is authenticated with the binding, and moves on only
 * when a record succeeds. A refused record therefore leaves the cipher waiting for the same
 * counter as before.
 */
#include "wire/record_channel.hpp"

#include <openssl/evp.h>

#include <algorithm>
#include <array>
#include <new>

namespace zelto::wire {
namespace {

constexpr std::size_t counter_size = 8;
constexpr std::size_t tag_size = 16;
/// One key seals no more records than this.
constexpr std::uint64_t last_counter = std::uint64_t{1} << 32;

using Reason = RecordChannelError::Reason;

std::array<std::uint8_t, counter_size> big_endian(std::uint64_t value) {
  std::array<std::uint8_t, counter_size> bytes;
  // Fills from the last byte backwards, so 258 ends in 01 02.
  for (std::size_t i = counter_size; i-- > 0; value >>= 8) bytes[i] = static_cast<std::uint8_t>(value);
  return bytes;
}

}  // namespace

void RecordCipher::FreeContext::operator()(EVP_CIPHER_CTX* context) const {
  EVP_CIPHER_CTX_free(context);
}

RecordCipher::RecordCipher(Use use, BytesView key, const Digest& binding, std::uint64_t first_counter)
    : context_(EVP_CIPHER_CTX_new()), binding_(binding), counter_(first_counter) {
  if (!context_) throw std::bad_alloc();
  const int sealing = use == Use::seal ? 1 : 0;
  // Sets algorithm, key and direction once for the life of the context. `key` must hold 32 bytes,
  // since AES-256 reads that many.
  if (EVP_CipherInit_ex(context_.get(), EVP_aes_256_gcm(), nullptr, key.data(), nullptr, sealing) != 1) {
    throw RecordChannelError(Reason::peer_authentication_failed);
  }
}

bool RecordCipher::start_record() {
  const auto counter = big_endian(counter_);
  // Four zero bytes and then the counter. GCM must never see a nonce twice under one key, which
  // holds as long as the counter does not repeat.
  std::array<std::uint8_t, 12> nonce{};
  std::ranges::copy(counter, nonce.begin() + 4);
  std::array<std::uint8_t, 40> bound;
  std::ranges::copy(binding_, bound.begin());
  std::ranges::copy(counter, bound.begin() + binding_.size());
  int written = 0;
  // The null arguments and -1 keep the cipher, key and direction already set. The update without
  // an output buffer feeds `bound` in as data that is authenticated but not encrypted.
  return EVP_CipherInit_ex(context_.get(), nullptr, nullptr, nullptr, nonce.data(), -1) == 1 &&
         EVP_CipherUpdate(context_.get(), nullptr, &written, bound.data(), static_cast<int>(bound.size())) == 1;
}

void RecordCipher::seal(BytesView plaintext, Bytes& record) {
  if (plaintext.size() > max_record_plaintext) throw RecordChannelError(Reason::invalid_record);
  if (counter_ >= last_counter) throw RecordChannelError(Reason::key_exhausted);

  record.resize(plaintext.size() + record_overhead);
  std::ranges::copy(big_endian(counter_), record.begin());
  std::uint8_t* const ciphertext = record.data() + counter_size;
  std::uint8_t* const tag = ciphertext + plaintext.size();
  int written = 0;
  // GCM writes no bytes in its final step, so `tag` only serves as a place to point to until the
  // tag is fetched.
  const bool sealed = start_record() &&
                      (plaintext.empty() || EVP_CipherUpdate(context_.get(), ciphertext, &written, plaintext.data(),
                                                             static_cast<int>(plaintext.size())) == 1) &&
                      EVP_CipherFinal_ex(context_.get(), tag, &written) == 1 &&
                      EVP_CIPHER_CTX_ctrl(context_.get(), EVP_CTRL_AEAD_GET_TAG, tag_size, tag) == 1;
  if (!sealed) {
    record.clear();
    throw RecordChannelError(Reason::invalid_record);
  }
  ++counter_;
}

void RecordCipher::open(BytesView record, SecretBytes& plaintext) {
  plaintext.clear();
  if (record.size() < record_overhead || record.size() > max_record_plaintext + record_overhead) {
    throw RecordOpenError::bad_length(record.size(), counter_);
  }
  ByteReader in(record);
  // The length check above guarantees the counter and the tag, so these reads cannot come back
  // empty.
  const std::uint64_t counter = *in.u64();
  if (counter != counter_) throw RecordOpenError::replay_or_reorder(counter, counter_, record.size());
  if (counter >= last_counter) throw RecordOpenError::exhausted();

  // A record of 29 bytes has 8 for the counter, 5 of ciphertext and 16 for the tag.
  const BytesView ciphertext = *in.take(in.remaining() - tag_size);
  auto tag = *in.array<tag_size>();
  plaintext.resize(ciphertext.size());
  int written = 0;
  const bool genuine =
      start_record() &&
      (ciphertext.empty() || EVP_CipherUpdate(context_.get(), plaintext.data(), &written, ciphertext.data(),
                                              static_cast<int>(ciphertext.size())) == 1) &&
      EVP_CIPHER_CTX_ctrl(context_.get(), EVP_CTRL_AEAD_SET_TAG, tag_size, tag.data()) == 1 &&
      EVP_CipherFinal_ex(context_.get(), plaintext.data(), &written) == 1;
  // Decryption writes its output before the tag has been compared, so on failure the unproven text
  // must be wiped before anyone can read it.
  if (!genuine) {
    wipe(plaintext);
    plaintext.clear();
    throw RecordOpenError::bad_tag(counter, record.size());
  }
  ++counter_;
}

void RecordChannel::open_checked(BytesView record, SecretBytes& plaintext) {
  try {
    open(record, plaintext);
  } catch (const RecordOpenError& error) {
    throw error.summary();
  }
}

}  // namespace zelto::wire
