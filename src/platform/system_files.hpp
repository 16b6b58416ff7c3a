#pragma once

#include <filesystem>

// Files that belong to the computer and to none of its people. Who calls these needs the rights of the system; they
// give false where those are missing. Both block.
namespace zelto::platform {

/// Nobody else can open the file from now on.
bool keep_for_system(const std::filesystem::path& file);

/// The same for a program, which only the system can run then.
bool keep_program_for_system(const std::filesystem::path& program);

/// Everybody can put files into the folder, and change only their own. It is created if need be.
bool open_to_everybody(const std::filesystem::path& folder);

/// Everybody can look into the folder, and only the system can change it and what lies in it. What lies in `left_alone`
/// stays with its owners.
bool take_for_system(const std::filesystem::path& folder, const std::filesystem::path& left_alone = {});

/// Gives `copy` the content of a program, in one step: whatever stops the work, the old one is whole, and those that
/// run go on with it. Only one caller at a time. False when there is no room for both.
bool replace_program(const std::filesystem::path& copy, const std::filesystem::path& program);

}  // namespace zelto::platform
