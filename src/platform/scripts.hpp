#pragma once

#include <string>
#include <string_view>

#include "platform/programs.hpp"

namespace zelto::platform {

/// The command that runs a script in the shell of this system.
CommandLine shell_command(std::string script);

// Scripts that look after a computer, in the language of that shell. They change nothing but caches.

/// One of "system_info", "network_check", "disk_health", "top_processes" and "flush_dns". The host is one whose address
/// every computer should be able to look up.
std::string diagnostic_script(std::string_view id, std::string_view service_host);

/// Describes the computer as one JSON object. What it can't find out is an empty text or 0.
std::string device_health_script();

}  // namespace zelto::platform
