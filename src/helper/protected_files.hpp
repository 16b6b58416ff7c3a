#pragma once

#include <filesystem>
#include <string_view>

#include "base/bytes.hpp"

// The files in the folder that the system keeps for the whole computer. All of these block and throw `EngineError`.
namespace zelto::helper {

/// Creates that folder, if need be.
void create_data_folder();

/// From now on nobody but the system can open the file.
void protect_signin_file(const std::filesystem::path& file);

/// Gives a file of that folder a new content, which nobody but the system can read at any time.
void write_file_via_tmp(const std::filesystem::path& file, BytesView content);

/// The same for what everybody may read. False when it can't be written.
bool publish_file(const std::filesystem::path& file, std::string_view content);

}  // namespace zelto::helper
