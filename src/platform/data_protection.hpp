#pragma once

#include <cstdint>
#include <stdexcept>

#include "base/bytes.hpp"
#include "base/secret.hpp"

namespace zelto::platform {

/// Who can read protected data again: the same person, or anyone with full rights on this computer.
enum class ProtectionScope : std::uint8_t { user = 1, machine = 2 };

/// Why data could not be protected or read, as the 32-bit code that people report.
class ProtectionError : public std::runtime_error {
public:
  static constexpr std::uint32_t foreign_key = 0x8009000B;
  static constexpr std::uint32_t damaged = 0x8007000D;

  explicit ProtectionError(std::uint32_t code) : std::runtime_error("data protection failed"), code(code) {}

  const std::uint32_t code;
};

/// Encrypts data for the disk under a key that the computer keeps for the scope. Both block.
Bytes protect_data(BytesView data, ProtectionScope scope);
SecretBytes unprotect_data(BytesView blob, ProtectionScope scope);

}  // namespace zelto::platform
