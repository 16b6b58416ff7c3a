#pragma once

#include <filesystem>
#include <functional>
#include <string_view>

#include "async/awaitable.hpp"

namespace zelto::helper {

/// Puts the newest program in the place of the installed one, if there is a newer one, and starts the service anew,
/// which ends this process. `may_disturb` is asked right before that. Whatever fails is told to the log and changes
/// nothing.
async::Awaitable<> install_newer_program(std::function<async::Awaitable<bool>()> may_disturb);

/// Keeps a downloaded program in the folder of the computer and checks the copy: it is the announced one (SHA-256 in
/// hexadecimal digits) and signed by the maker. Gives its path. Blocks and throws `EngineError`.
std::filesystem::path stage_always_on_update(const std::filesystem::path& download, std::string_view sha256);

/// Tells the log why there is no news, and not again while the reason stays the same.
void log_update_check_failure(std::string_view failure);

}  // namespace zelto::helper
