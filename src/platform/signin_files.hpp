#pragma once

#include <filesystem>
#include <string_view>

// The files by which the host on the sign-in screen, its set-up and the engines of the people who use the computer know
// of each other. Only the system writes them; none of these functions creates a folder.
namespace zelto::platform {

/// What the host registers as. While this file exists, access at the sign-in screen is turned on.
std::filesystem::path signin_settings_path();

/// The ID and the name of the host, for everybody.
std::filesystem::path signin_status_path();

/// By which key others know the computer itself.
std::filesystem::path machine_identity_public_key_path();

/// Exists while a technician is in a session with the host.
std::filesystem::path signin_session_marker_path();

/// The copy of the helper program that the service runs.
std::filesystem::path installed_signin_program_path();

std::filesystem::path signin_host_log_path();

/// Tells the log of the sign-in screen what happened. Never fails: what can't be written is lost.
void append_signin_host_log(std::string_view message);

}  // namespace zelto::platform
