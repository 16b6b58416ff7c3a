#pragma once

#include <filesystem>

namespace zelto::platform {

/// From now on the helper is the program installed beside the running one, and no longer the running program itself.
void enable_separate_helper_program();

/// The program that does what needs the rights of the system.
std::filesystem::path helper_program_path();

}  // namespace zelto::platform
