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

}  // namespace zelto::platform
