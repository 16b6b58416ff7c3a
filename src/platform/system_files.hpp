#pragma once

#include <filesystem>

// Files that belong to the computer and to none of its people. Who calls these needs the rights of the system; they
// give false where those are missing. Both block.
namespace zelto::platform {

/// Nobody else can open the file from now on.
bool keep_for_system(const std::filesystem::path& file);

/// Everybody can look into the folder, and only the system can change it and what lies in it. What lies in `left_alone`
/// stays with its owners.
bool take_for_system(const std::filesystem::path& folder, const std::filesystem::path& left_alone = {});

}  // namespace zelto::platform
