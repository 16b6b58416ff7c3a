#pragma once

#include <filesystem>

#include "base/bytes.hpp"

namespace zelto::upkeep {

/// Whether a program ends with a signature that was made with exactly this certificate (DER). Who issued the
/// certificate and until when doesn't matter, or no computer could be updated after its last day. Blocks; throws
/// `FileError`.
///
/// `deployment/sign_program` signs programs, and tells how the signature is written.
bool is_signed_with(const std::filesystem::path& program, BytesView certificate);

/// Refuses a program that the maker of this one did not sign. Blocks; throws `EngineError`.
void check_update_signer(const std::filesystem::path& program);

}  // namespace zelto::upkeep
