#pragma once

#include <optional>
#include <string_view>

#include "base/secret.hpp"
#include "platform/file_lock.hpp"

namespace zelto::account {

// The sign-in that outlasts the application: one token of the identity service, protected on the disk. All of these
// block and may be called at any time; the first two throw `EngineError`.

void save_session(std::string_view token);
std::optional<SecretText> load_saved_session();
void remove_saved_session();

// A token serves once, and all engines of a person share the saved one. So whoever exchanges it holds this lock until
// the new token is saved, and a change that rests on what lay there before is only made while that still lies there.

/// Nothing while another engine has it.
platform::FileLock try_lock_saved_session();

/// What lies there, if it can be read.
std::optional<SecretText> find_saved_session();

void replace_saved_session(const std::optional<SecretText>& old, std::string_view token);
void remove_saved_session(std::string_view old);

}  // namespace zelto::account
