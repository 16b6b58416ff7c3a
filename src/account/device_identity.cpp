/*
 * Keeps signing keys on disk, each in a protected record of its own that is written once. Loading
 * reads the file first, makes a key only if there is none and the caller allows it, and then reads
 * again, so the key that is returned comes from the disk. File errors become sentences for people
 * at this outermost call, while the functions for a file of any name let them through.
 */
#include "account/device_identity.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "account/protected_record.hpp"
#include "base/error.hpp"
#include "platform/files.hpp"
#include "platform/folders.hpp"

namespace zelto::account {
namespace {

using platform::FileError;
using platform::ProtectionScope;

constexpr std::string_view magic = "ZELTO-IDENTITY\x01";  // the last byte is the version
// 15 bytes of magic and a seed of 32 make 47.
constexpr std::size_t record_size = magic.size() + Seed::size();

std::string sentence_for(FileError::Step step) {
  switch (step) {
    case FileError::Step::create_folder:
      return "Cannot create identity directory";
    case FileError::Step::create:
      return "Cannot prepare encrypted identity";
    case FileError::Step::write:
      return "Cannot write encrypted identity";
    case FileError::Step::flush:
      return "Cannot flush encrypted identity";
    case FileError::Step::inspect:
      return "Cannot inspect identity record";
    case FileError::Step::not_a_file:
      return "Identity record is not a file";
    case FileError::Step::read:
      return "Cannot read identity record";
    case FileError::Step::open:
      return "Cannot read stored device identity";
    default:
      return "Cannot persist encrypted identity; existing records were not overwritten";
  }
}

}  // namespace

std::filesystem::path identity_file_path(const IdentityKind& kind) {
  const auto folder = platform::identity_folder();
  if (!folder) throw EngineError("Local application data unavailable (HRESULT(0x80070002))");
  return *folder / (kind.id ? fmt::format("personal-{}-v1.dpapi", kind.id->text()) : "device-identity-v1.dpapi");
}

DeviceIdentity decode_stored_device_identity(BytesView record) {
  // The exact length is checked before anything is copied, so what follows the magic fills the
  // seed and no more. A record of another version fails on the last byte of the magic.
  if (record.size() != record_size || !as_text(record).starts_with(magic)) {
    throw EngineError("Stored device identity is invalid; it was not overwritten");
  }
  Seed seed;
  std::ranges::copy(record.subspan(magic.size()), seed.data());
  return DeviceIdentity(seed);
}

std::optional<DeviceIdentity> read_identity_file(const std::filesystem::path& file, ProtectionScope scope) {
  // One byte beyond the limit is asked for, so that a file that is too long shows as such instead
  // of being cut to a length that passes.
  const auto blob = platform::read_file(file, largest_protected_record + 1);
  if (!blob) return std::nullopt;
  return decode_stored_device_identity(unprotect_record(*blob, scope));
}

void create_identity_file(const std::filesystem::path& file, ProtectionScope scope) {
  const DeviceIdentity identity = DeviceIdentity::generate();
  SecretBytes record;
  // Room for the whole record at once keeps the buffer from moving, and from leaving a copy of the
  // seed behind, while it is filled.
  record.reserve(record_size);
  ByteWriter(record).text(magic).bytes(identity.seed());
  platform::create_file_once(file, protect_record(record, scope));
}

DeviceIdentity load_or_create_identity(const IdentityKind& kind, bool create) try {
  const std::filesystem::path file = identity_file_path(kind);
  const auto scope = ProtectionScope::user;
  // Only a missing file gets past this line. A record that can't be decoded throws here, before
  // anything is created.
  if (const auto identity = read_identity_file(file, scope)) return *identity;
  if (!create) {
    throw EngineError(kind.id ? "Register this computer in Device settings first"
                              : "No saved device identity. Choose Create device identity to generate one locally.");
  }
  platform::create_private_folder(file.parent_path());
  create_identity_file(file, scope);
  // Another process may have been faster, and then its identity is the one that lasts.
  if (const auto identity = read_identity_file(file, scope)) return *identity;
  throw EngineError("Saved identity unavailable after persistence");
} catch (const FileError& error) {
  throw EngineError(sentence_for(error.step));
}

DeviceIdentity load_rapid_assist_identity() {
  return load_or_create_identity(IdentityKind::personal(rapid_assist_id), true);
}

DeviceIdentity load_enrolled_device_identity(const Uuid& id, bool create) {
  return load_or_create_identity(IdentityKind::personal(id), create);
}

}  // namespace zelto::account
