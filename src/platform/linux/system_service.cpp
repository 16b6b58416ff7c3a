#include "platform/system_service.hpp"

#include <fmt/format.h>

#include <chrono>
#include <filesystem>

#include "platform/files.hpp"

namespace zelto::platform {
namespace {

// Type=notify: a service tells when it is ready. KillMode=mixed: only the service is asked to end, and ends what it
// started in good order; what is left then is killed.
constexpr std::string_view unit = R"(# {description}
[Unit]
Description={title}
After=systemd-user-sessions.service display-manager.service
StartLimitIntervalSec=0

[Service]
Type=notify
EnvironmentFile=-/etc/environment
ExecStart={command}
Restart=always
RestartSec=5
KillMode=mixed
TimeoutStartSec=20
TimeoutStopSec=20
RuntimeDirectory={runtime_folder}

[Install]
WantedBy=multi-user.target
)";

std::filesystem::path unit_file(const std::string& name) {
  return "/etc/systemd/system/" + name + ".service";
}

/// As a line of a unit gives a word to the program unchanged.
std::string unit_word(std::string_view word) {
  std::string quoted = "\"";
  for (const char character : word) {
    if (character == '"' || character == '\\') quoted += '\\';
    if (character == '%') quoted += character;
    quoted += character;
  }
  return quoted + '"';
}

std::string unit_line(const CommandLine& command) {
  std::string line;
  for (const std::string& word : command) line += (line.empty() ? "" : " ") + unit_word(word);
  return line;
}

bool ask_manager(const CommandLine& arguments) try {
  CommandLine command = {"systemctl", "--quiet"};
  command.insert(command.end(), arguments.begin(), arguments.end());
  return run_program(command, std::chrono::seconds(50), 0).exit_code == 0;
} catch (const ProgramError&) {
  return false;
}

}  // namespace

bool install_service(const SystemService& service) try {
  const std::string text =
      fmt::format(unit, fmt::arg("description", service.description), fmt::arg("title", service.title),
                  fmt::arg("command", unit_line(service.command)), fmt::arg("runtime_folder", service.runtime_folder));
  replace_file(unit_file(service.name), as_bytes(text), Flush::yes, Readers::everybody);
  return ask_manager({"daemon-reload"}) && ask_manager({"enable", service.name});
} catch (const FileError&) {
  return false;
}

bool restart_service(const std::string& name) {
  return ask_manager({"restart", name});
}

void remove_service(const std::string& name) {
  ask_manager({"disable", "--now", name});
  try {
    remove_file(unit_file(name));
  } catch (const FileError&) {
    // Disabled, it never starts again.
  }
  ask_manager({"daemon-reload"});
}

}  // namespace zelto::platform
