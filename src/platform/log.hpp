#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace zelto::platform {

/// Writes one event to the log of this person. Secrets are masked first. Never fails: what cannot be written is lost.
/// The line is in the file when the call returns, so log events and no streams of data.
void append_log_line(std::string_view category, std::string_view message);

/// The message as one line in which tokens, passwords and other secrets are replaced by marks.
std::string redact_log_secrets(std::string_view message);

std::optional<std::filesystem::path> log_folder_path();

/// Now, in UTC: "2026-01-31T09:05:00Z".
std::string log_timestamp_now();

}  // namespace zelto::platform
