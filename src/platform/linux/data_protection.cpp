#include "platform/data_protection.hpp"

#include <openssl/evp.h>

#include <cerrno>
#include <filesystem>
#include <memory>
#include <optional>

#include "base/crypto.hpp"
#include "platform/failure.hpp"
#include "platform/files.hpp"
#include "platform/folders.hpp"

namespace zelto::platform {
namespace {

// A blob: version, scope, the first bytes of the key's digest, nonce, encrypted data, tag. What stands before the nonce
// is authenticated.
constexpr std::uint8_t version = 1;
constexpr std::size_t key_id_size = 8;
constexpr std::size_t header_size = 2 + key_id_size;
constexpr std::size_t nonce_size = 12;
constexpr std::size_t tag_size = 16;

std::filesystem::path key_file(ProtectionScope scope) {
  if (scope == ProtectionScope::machine) return program_data_folder() / "machine.key";
  const auto folder = user_data_folder();
  if (!folder) throw ProtectionError(Failure::system_call(ENOENT).code);
  return *folder / "zelto-remote-keys" / "user.key";
}

std::optional<Seed> read_key(ProtectionScope scope) {
  const auto content = read_file(key_file(scope), Seed::size() + 1);
  if (!content) return std::nullopt;
  if (content->size() != Seed::size()) throw ProtectionError(ProtectionError::damaged);
  Seed key;
  std::copy(content->begin(), content->end(), key.data());
  return key;
}

/// The key is made once, by whoever needs it first, and never replaced: all that it protects would be lost.
Seed load_or_create_key(ProtectionScope scope) {
  if (const auto key = read_key(scope)) return *key;
  const std::filesystem::path file = key_file(scope);
  // The folder of the whole computer also holds what everybody may read.
  const auto create_folder = scope == ProtectionScope::machine ? create_common_folder : create_private_folder;
  create_folder(file.parent_path());
  Seed fresh;
  fill_random({fresh.data(), Seed::size()});
  create_file_once(file, fresh);
  if (const auto key = read_key(scope)) return *key;
  throw FileError(FileError::Step::open, ENOENT);
}

/// Files of keys fail with the system's code, like everything else here.
template <class Work>
auto with_codes(Work work) {
  try {
    return work();
  } catch (const FileError& error) {
    throw ProtectionError(Failure::system_call(error.code().value()).code);
  }
}

Bytes header_of(const Seed& key, ProtectionScope scope) {
  const Digest digest = sha256(key);
  Bytes header;
  ByteWriter(header).u8(version).u8(static_cast<std::uint8_t>(scope)).bytes(BytesView(digest).first(key_id_size));
  return header;
}

struct FreeContext {
  void operator()(EVP_CIPHER_CTX* context) const { EVP_CIPHER_CTX_free(context); }
};
using Context = std::unique_ptr<EVP_CIPHER_CTX, FreeContext>;

void require(int result) {
  if (result != 1) throw ProtectionError(ProtectionError::damaged);
}

}  // namespace

Bytes protect_data(BytesView data, ProtectionScope scope) {
  const Seed key = with_codes([&] { return load_or_create_key(scope); });
  Bytes blob = header_of(key, scope);
  append(blob, random_array<nonce_size>());
  const std::size_t start = blob.size();
  blob.resize(start + data.size() + tag_size);

  const Context context(EVP_CIPHER_CTX_new());
  int size = 0;
  require(EVP_EncryptInit_ex(context.get(), EVP_aes_256_gcm(), nullptr, key.data(), &blob[header_size]));
  require(EVP_EncryptUpdate(context.get(), nullptr, &size, blob.data(), header_size));
  require(EVP_EncryptUpdate(context.get(), &blob[start], &size, data.data(), static_cast<int>(data.size())));
  require(EVP_EncryptFinal_ex(context.get(), &blob[start + data.size()], &size));
  require(EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_GCM_GET_TAG, tag_size, &blob[start + data.size()]));
  return blob;
}

SecretBytes unprotect_data(BytesView blob, ProtectionScope scope) {
  if (blob.size() < header_size + nonce_size + tag_size || blob[0] != version) {
    throw ProtectionError(ProtectionError::damaged);
  }
  const auto key = with_codes([&] { return read_key(scope); });
  if (!key) throw ProtectionError(ProtectionError::foreign_key);
  const Bytes header = header_of(*key, scope);
  if (!std::equal(header.begin(), header.end(), blob.begin())) throw ProtectionError(ProtectionError::foreign_key);

  const BytesView nonce = blob.subspan(header_size, nonce_size);
  const BytesView encrypted = blob.subspan(header_size + nonce_size, blob.size() - header_size - nonce_size - tag_size);
  Bytes tag(blob.end() - tag_size, blob.end());
  SecretBytes data(encrypted.size() + 1);

  const Context context(EVP_CIPHER_CTX_new());
  int size = 0;
  require(EVP_DecryptInit_ex(context.get(), EVP_aes_256_gcm(), nullptr, key->data(), nonce.data()));
  require(EVP_DecryptUpdate(context.get(), nullptr, &size, header.data(), header_size));
  require(EVP_DecryptUpdate(context.get(), data.data(), &size, encrypted.data(), static_cast<int>(encrypted.size())));
  require(EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_GCM_SET_TAG, tag_size, tag.data()));
  require(EVP_DecryptFinal_ex(context.get(), data.data() + encrypted.size(), &size));
  data.resize(encrypted.size());
  return data;
}

}  // namespace zelto::platform
