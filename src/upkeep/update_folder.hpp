#pragma once

#include <filesystem>
#include <string_view>

namespace zelto::upkeep {

/// Where updates of the application are downloaded, a folder for each version, and where their log is. Nobody but this
/// person can enter it. Throws `EngineError` when there is no such place.
std::filesystem::path update_work_folder();

/// Tells what each installation did, first the engine and then the script that takes over.
std::filesystem::path update_log_path();

/// Blocks; never fails.
void append_update_log(std::string_view message);

}  // namespace zelto::upkeep
