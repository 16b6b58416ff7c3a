#pragma once

#include <optional>
#include <string_view>

#include "base/secret.hpp"

namespace zelto::account {

// The sign-in that outlasts the application: one token of the identity service, protected on the disk. All of these
// block and may be called at any time; the first two throw `EngineError`.

void save_session(std::string_view token);
std::optional<SecretText> load_saved_session();
void remove_saved_session();

}  // namespace zelto::account
