#pragma once

#include <chrono>
#include <string>
#include <string_view>

#include "base/clock.hpp"
#include "base/secret.hpp"
#include "platform/failure.hpp"

namespace zelto::platform {

/// Asks the program that copied last for its content in this form, as a program that pastes does. Blocks, but not for
/// ever: that program may hang, or give it in ever so small parts.
Result<SecretBytes> paste_selection(const std::string& display, std::string_view form, std::size_t longest,
                                    Duration limit = std::chrono::minutes(1));

}  // namespace zelto::platform
