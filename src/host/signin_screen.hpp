#pragma once

#include <optional>

#include "base/crypto.hpp"
#include "wire/signin_settings.hpp"

// What the engine of a person knows of the host on the sign-in screen, which the helper program sets up and runs. All
// of these block.
namespace zelto::host {

/// Whether this computer can be reached while nobody is signed in.
bool signin_screen_access_enabled();

/// The number and the name of that host; none when there is none.
std::optional<wire::SigninStatus> read_signin_host_status();

/// Whether a technician is in a session with it.
bool session_active_marker_exists();

/// Whether it runs another version of the helper program than the one of this application.
bool signin_program_outdated();

/// The key by which others know the computer itself. Throws `EngineError`.
PublicKey read_machine_identity_public_key();

/// Has its service press Ctrl+Alt+Del, which no program of a person can. Throws `EngineError`.
void request_ctrl_alt_del();

}  // namespace zelto::host
