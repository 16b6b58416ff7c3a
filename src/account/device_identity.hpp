#pragma once

#include <filesystem>
#include <optional>

#include "base/bytes.hpp"
#include "base/crypto.hpp"
#include "base/uuid.hpp"
#include "platform/data_protection.hpp"

namespace zelto::account {

/// With this key pair a computer proves to services and peers which one it is.
using DeviceIdentity = SigningKey;

/// Which identity a call means: that of this computer, or one that an id names.
struct IdentityKind {
  static IdentityKind device() { return {}; }
  static IdentityKind personal(const Uuid& id) { return {id}; }

  std::optional<Uuid> id;
};

/// Under this id lies the identity with which a computer gets help without an account.
inline constexpr Uuid rapid_assist_id{{'R', 'A', 'P', 'I', 'D', '-', 'A', 'S', 'S', 'I', 'S', 'T', 0, 0, 0, 1}};

// An identity file is written once and never replaced or deleted, also when it can't be read: others know the computer
// by its key. All of these block and throw `EngineError`.

std::filesystem::path identity_file_path(const IdentityKind& kind);

/// The stored identity. When there is none, a new one is made if `create` says so. Of several processes that make the
/// same one at once, all get that of the fastest.
DeviceIdentity load_or_create_identity(const IdentityKind& kind, bool create);

DeviceIdentity load_rapid_assist_identity();
DeviceIdentity load_enrolled_device_identity(const Uuid& id, bool create);

/// From the record that lies protected in an identity file.
DeviceIdentity decode_stored_device_identity(BytesView record);

// The same for a file of any name. Both throw `platform::FileError`, too.

/// Nothing when there is no such file.
std::optional<DeviceIdentity> read_identity_file(const std::filesystem::path& file, platform::ProtectionScope scope);

/// Makes a new identity, unless another process was faster. The folder exists.
void create_identity_file(const std::filesystem::path& file, platform::ProtectionScope scope);

}  // namespace zelto::account
