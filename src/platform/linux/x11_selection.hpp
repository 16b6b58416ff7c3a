#pragma once

#include <string>
#include <string_view>

#include "base/secret.hpp"
#include "platform/failure.hpp"

namespace zelto::platform {

/// Asks the program that copied last for its content in this form, as a program that pastes does. Blocks, but not for
/// ever: that program may hang.
Result<SecretBytes> paste_selection(const std::string& display, std::string_view form, std::size_t longest);

}  // namespace zelto::platform
