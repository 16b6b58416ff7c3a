#pragma once

#include <filesystem>
#include <string_view>

namespace zelto::platform {

/// The program file of the application that loaded the engine. Throws `EngineError`.
std::filesystem::path running_program();

/// The number of the application's process.
int process_id();

/// Whether the application was started with exactly this argument.
bool started_with_argument(std::string_view argument);

}  // namespace zelto::platform
