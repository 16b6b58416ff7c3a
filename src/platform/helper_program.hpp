#pragma once

#include <filesystem>

#include "platform/programs.hpp"

namespace zelto::platform {

/// From now on the helper is the program installed beside the running one, and no longer the running program itself.
void enable_separate_helper_program();

/// The program that does what needs the rights of the system.
std::filesystem::path helper_program_path();

/// Runs it with those rights, once the person has agreed, for which they may take their time. Blocks until it is done.
/// Throws `EngineError`.
void run_elevated_helper(const CommandLine& arguments);

}  // namespace zelto::platform
