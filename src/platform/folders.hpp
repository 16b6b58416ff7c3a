#pragma once

#include <filesystem>
#include <optional>

namespace zelto::platform {

/// Where programs keep a person's data; none when the account has no home.
std::optional<std::filesystem::path> user_data_folder();

/// Where programs keep a person's settings for the desktop; none when the account has no home.
std::optional<std::filesystem::path> user_config_folder();

/// Identities, the remembered sign-in and the agent's files.
std::optional<std::filesystem::path> identity_folder();

/// Preferences, logs and the session marker.
std::optional<std::filesystem::path> settings_folder();

/// For what came from other computers and may be deleted at any time. It exists, and nobody but this person can enter
/// it; none when there is no such place.
std::optional<std::filesystem::path> cache_folder();

// What all people of this computer share, and only the system writes. None of these creates anything.

std::filesystem::path program_data_folder();

/// Holds the copy of the helper program that runs at the sign-in screen.
std::filesystem::path signin_program_folder();

/// Where documents lie that were printed for the computer of a technician.
std::filesystem::path print_spool_folder();

}  // namespace zelto::platform
