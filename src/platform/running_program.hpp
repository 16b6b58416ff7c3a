#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace zelto::platform {

/// The program file of the application that loaded the engine. Throws `EngineError`.
std::filesystem::path running_program();

/// The number of the application's process.
int process_id();

/// What the application was started with, after the program's name.
std::vector<std::string> start_arguments();

}  // namespace zelto::platform
