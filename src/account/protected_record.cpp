/*
 * Encrypts and decrypts the small records that lie on the disk, through the data protection of
 * Windows. Both directions share one function, which checks the size before and after and turns a
 * failure of the platform into an EngineError.
 */
#include "account/protected_record.hpp"

#include <fmt/format.h>

#include "base/error.hpp"

namespace zelto::account {
namespace {

template <class Transform>
auto transform_record(BytesView record, platform::ProtectionScope scope, Transform transform) {
  const auto is_sound = [](BytesView bytes) { return !bytes.empty() && bytes.size() <= largest_protected_record; };
  if (!is_sound(record)) throw EngineError("Invalid encrypted identity size");
  try {
    auto result = transform(record, scope);
    // The limit of 1 to 4,096 bytes holds for the result too. Protection adds bytes, so a record
    // just under the limit can pass the first check and still be refused here.
    if (!is_sound(result)) throw EngineError("Windows returned an invalid identity record");
    return result;
  } catch (const platform::ProtectionError& error) {
    throw EngineError(
        fmt::format("Windows user DPAPI failed (HRESULT(0x{:X})); identity was not replaced", error.code));
  }
}

}  // namespace

Bytes protect_record(BytesView record, platform::ProtectionScope scope) {
  return transform_record(record, scope, platform::protect_data);
}

SecretBytes unprotect_record(BytesView blob, platform::ProtectionScope scope) {
  return transform_record(blob, scope, platform::unprotect_data);
}

}  // namespace zelto::account
