#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace zelto::platform {

/// The program file of the application that loaded the engine. Throws `EngineError`.
std::filesystem::path running_program();

/// The number of the application's process.
int process_id();

/// How the application was started: the path by which its program was called, and the arguments. An interpreter finds
/// its packages by that path.
std::vector<std::string> start_command();

/// The folder in which it was started. Its command may name what lies there.
std::filesystem::path start_folder();

}  // namespace zelto::platform
