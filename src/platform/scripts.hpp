#pragma once

#include <string>
#include <string_view>

#include "platform/programs.hpp"

namespace zelto::platform {

/// By which name others know the shell of this system.
inline constexpr std::string_view shell_name = "sh";

/// The command that runs a script in it.
CommandLine shell_command(std::string script);

// Scripts that look after a computer, in the language of that shell.

/// Waits for the application to end, or ends it after ten seconds, lets an installer replace it and starts it again.
/// It is told by variables: ZELTO_UPDATE_PID is the application's process, ZELTO_UPDATE_APP its program,
/// ZELTO_UPDATE_FOLDER where that starts, ZELTO_UPDATE_FILE the installer and ZELTO_UPDATE_LOG where each step is
/// noted. The script's own name and arguments are those with which the application was started.
std::string update_installer_script();

// The others change nothing but caches.

/// One of "system_info", "network_check", "disk_health", "top_processes" and "flush_dns". The host is one whose address
/// every computer should be able to look up.
std::string diagnostic_script(std::string_view id, std::string_view service_host);

/// Describes the computer as one JSON object. What it can't find out is an empty text or 0.
std::string device_health_script();

}  // namespace zelto::platform
