#include "account/saved_sign_in.hpp"

#include <algorithm>
#include <filesystem>
#include <mutex>

#include "account/device_identity.hpp"
#include "account/protected_record.hpp"
#include "base/error.hpp"
#include "platform/files.hpp"

namespace zelto::account {
namespace {

using platform::FileError;
using platform::ProtectionScope;

/// For saving and removing: a removal also clears away what an unfinished save has written so far.
std::mutex one_at_a_time;

std::filesystem::path saved_session_path() {
  return identity_file_path(IdentityKind::device()).replace_filename("session-v1.dpapi");
}

bool is_token(std::string_view text) {
  constexpr std::size_t longest = 2048;
  return !text.empty() && text.size() <= longest &&
         std::ranges::all_of(text, [](char character) { return character > ' ' && character <= '~'; });
}

}  // namespace

void save_session(std::string_view token) {
  if (!is_token(token)) throw EngineError("Invalid session");
  const Bytes blob = protect_record(as_bytes(token), ProtectionScope::user);
  const std::filesystem::path file = saved_session_path();
  const std::lock_guard lock(one_at_a_time);
  try {
    platform::create_private_folder(file.parent_path());
    platform::replace_file(file, blob);
  } catch (const FileError& error) {
    throw EngineError(error.step == FileError::Step::create_folder ? "Session storage folder unavailable"
                                                                   : "Cannot save the session");
  }
}

std::optional<SecretText> load_saved_session() try {
  const auto blob = platform::read_file(saved_session_path(), largest_protected_record + 1);
  if (!blob) return std::nullopt;
  const SecretBytes token = unprotect_record(*blob, ProtectionScope::user);
  if (!is_token(as_text(token))) throw EngineError("Saved session is invalid");
  return SecretText(as_text(token));
} catch (const FileError&) {
  throw EngineError("Cannot read the saved session");
}

void remove_saved_session() try {
  const std::filesystem::path file = saved_session_path();
  const std::lock_guard lock(one_at_a_time);
  platform::remove_file(file);
} catch (const std::exception&) {
  // Nobody could do anything about it.
}

}  // namespace zelto::account
