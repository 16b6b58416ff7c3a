#pragma once

#include <string>

#include "platform/programs.hpp"

// Programs that the system runs by itself, from its start on, and starts again when they end. All of these block, and
// need the rights of the system.
namespace zelto::platform {

struct SystemService {
  std::string name;
  std::string title;
  std::string description;
  CommandLine command;
  std::string runtime_folder;  // below /run; it exists while the service runs
};

/// Makes the service known, or changes it. False when the system refuses.
bool install_service(const SystemService& service);

/// Starts the service, or ends it and starts it anew. The system does both even when its caller ends in between. False
/// when the service does not come up.
bool restart_service(const std::string& name);

/// Ends the service for good, if there is one.
void remove_service(const std::string& name);

}  // namespace zelto::platform
