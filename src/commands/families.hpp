#pragma once

#include "commands/command.hpp"

namespace zelto::commands {

extern const CommandFamily account_commands;
extern const CommandFamily assistant_commands;
extern const CommandFamily chat_commands;
extern const CommandFamily company_commands;
extern const CommandFamily company_device_commands;
extern const CommandFamily device_admin_commands;
extern const CommandFamily device_commands;
extern const CommandFamily file_commands;
extern const CommandFamily helper_commands;
extern const CommandFamily meeting_commands;
extern const CommandFamily platform_commands;
extern const CommandFamily recording_commands;
extern const CommandFamily registration_commands;
extern const CommandFamily removal_commands;
extern const CommandFamily session_commands;
extern const CommandFamily settings_commands;
extern const CommandFamily staff_commands;
extern const CommandFamily update_commands;

}  // namespace zelto::commands
