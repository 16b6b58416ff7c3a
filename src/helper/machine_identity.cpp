#include "helper/machine_identity.hpp"

#include <optional>

#include "base/error.hpp"
#include "helper/protected_files.hpp"
#include "platform/files.hpp"
#include "platform/folders.hpp"

namespace zelto::helper {
namespace {

using platform::ProtectionScope;

constexpr const char* not_installed = "The sign-in screen identity is not installed";

std::optional<account::DeviceIdentity> load_machine_identity() try {
  return account::read_identity_file(machine_identity_path(), ProtectionScope::machine);
} catch (const platform::FileError&) {
  throw EngineError(not_installed);
}

}  // namespace

account::DeviceIdentity load_or_create_machine_identity(bool create) {
  if (const auto identity = load_machine_identity()) return *identity;
  require(create, not_installed);
  create_data_folder();
  try {
    account::create_identity_file(machine_identity_path(), ProtectionScope::machine);
  } catch (const platform::FileError&) {
    throw EngineError("Cannot write the sign-in screen settings");
  }
  // Another set-up may have been faster, and then its identity is the one that lasts.
  return require(load_machine_identity(), not_installed);
}

std::filesystem::path machine_identity_path() {
  return platform::program_data_folder() / "machine-identity-v1.dpapi";
}

}  // namespace zelto::helper
