#pragma once

#include <optional>
#include <string>

// What the program does, one function for each command line. All of them block until it is done, and throw
// `EngineError` with the sentence for whoever started the program.
namespace zelto::helper {

/// The argument after the command; none when nothing follows.
using Parameter = std::optional<std::string>;

// On the sign-in screen: the host that technicians reach, and the service that keeps it running.
void run_signin_host(const Parameter& none);
void run_signin_service(const Parameter& none);

// Turning access at the sign-in screen on, current and off.
void install_signin_access(const Parameter& settings);
void provision_signin_identity(const Parameter& none);
void enroll_signin_access(const Parameter& token);
void update_signin_access(const Parameter& none);
void remove_signin_access(const Parameter& none);
void refuse_signin_command(const Parameter& any);

// The printer of sessions.
void install_printer(const Parameter& none);
void remove_printer(const Parameter& none);

}  // namespace zelto::helper
