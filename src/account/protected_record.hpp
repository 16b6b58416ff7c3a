#pragma once

#include "base/bytes.hpp"
#include "base/secret.hpp"
#include "platform/data_protection.hpp"

namespace zelto::account {

inline constexpr std::size_t largest_protected_record = 4096;

// Identities and the remembered sign-in lie on the disk as one protected record each. What these two refuse, and what
// the computer can't protect or read again, is told in an `EngineError`.

Bytes protect_record(BytesView record, platform::ProtectionScope scope);
SecretBytes unprotect_record(BytesView blob, platform::ProtectionScope scope);

}  // namespace zelto::account
