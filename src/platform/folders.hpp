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

}  // namespace zelto::platform
