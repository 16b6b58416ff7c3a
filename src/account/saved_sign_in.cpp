#include "account/saved_sign_in.hpp"

#include <algorithm>
#include <filesystem>

#include "account/device_identity.hpp"
#include "account/protected_record.hpp"
#include "base/error.hpp"
#include "platform/files.hpp"

namespace zelto::account {
namespace {

using platform::FileError;
using platform::ProtectionScope;

std::filesystem::path saved_session_path() {
  return identity_file_path(IdentityKind::device()).replace_filename("session-v1.dpapi");
}

bool is_token(std::string_view text) {
  constexpr std::size_t longest = 2048;
  return !text.empty() && text.size() <= longest &&
         std::ranges::all_of(text, [](char character) { return character > ' ' && character <= '~'; });
}

/// Held for every change: a removal also clears away what an unfinished save has written so far.
platform::FileLock lock_folder() {
  return platform::lock_file(saved_session_path().parent_path());
}

/// What lay there has lost its worth, so a disk without room for a second file takes the new one in its place.
void write_session(BytesView blob) {
  try {
    platform::replace_file(saved_session_path(), blob);
  } catch (const FileError&) {
    platform::overwrite_file(saved_session_path(), blob);
  }
}

/// Saves the token if what lies there is fine with that.
template <class Condition>
void save_if(std::string_view token, Condition is_allowed) {
  if (!is_token(token)) throw EngineError("Invalid session");
  const Bytes blob = protect_record(as_bytes(token), ProtectionScope::user);
  try {
    platform::create_private_folder(saved_session_path().parent_path());
    const platform::FileLock lock = lock_folder();
    if (is_allowed()) write_session(blob);
  } catch (const FileError& error) {
    throw EngineError(error.step == FileError::Step::create_folder ? "Session storage folder unavailable"
                                                                   : "Cannot save the session");
  }
}

template <class Condition>
void remove_if(Condition is_allowed) try {
  const platform::FileLock lock = lock_folder();
  if (is_allowed()) platform::remove_file(saved_session_path());
} catch (const std::exception&) {
  // Nobody could do anything about it.
}

constexpr auto always = [] { return true; };

}  // namespace

void save_session(std::string_view token) {
  save_if(token, always);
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

void remove_saved_session() {
  remove_if(always);
}

platform::FileLock try_lock_saved_session() {
  return platform::try_lock_file(saved_session_path().replace_extension("lock"));
}

std::optional<SecretText> find_saved_session() {
  try {
    return load_saved_session();
  } catch (const EngineError&) {
    return std::nullopt;
  }
}

void replace_saved_session(const std::optional<SecretText>& old, std::string_view token) {
  save_if(token, [&] { return find_saved_session() == old; });
}

void remove_saved_session(std::string_view old) {
  remove_if([&] { return find_saved_session() == old; });
}

}  // namespace zelto::account
