#pragma once

#include <chrono>
#include <filesystem>

#include "platform/programs.hpp"

namespace zelto::platform {

/// From now on the helper is the program installed beside the running one, and no longer the running program itself.
void enable_separate_helper_program();

/// The program that does what needs the rights of the system.
std::filesystem::path helper_program_path();

/// Runs it with those rights, once the person has agreed, for which they may take their time. Blocks until it is
/// done, but no longer than `patience` from then on; it is never ended. Throws `EngineError`.
void run_elevated_helper(const CommandLine& arguments, Duration patience = std::chrono::seconds(120));

}  // namespace zelto::platform
