#pragma once

#include <string>

#include "platform/file_lock.hpp"
#include "wire/signin_settings.hpp"

// What lies on the computer while it can be reached at its sign-in screen: settings, a copy of this program, and the
// service that runs it. Whatever stops one of these, it comes to its end when it is run again. All of them block and
// throw `EngineError`.
namespace zelto::helper {

/// Brings the folder of the computer in order. Other set-ups wait for as long as the result is held.
platform::FileLock begin_set_up();

/// What the host needs, and the name under which people see it.
struct Install {
  wire::SigninSettings settings;
  std::string name;
};
constexpr auto json_record(json::Tag<Install>) {
  return json::record(json::field("settings", &Install::settings), json::field("name", &Install::name));
}

void install_signin_host(const Install& install);

/// Puts this version of the program in the place of the installed one.
void update_signin_host();

/// Starts the service with the program that is installed now, which ends the host.
void restart_signin_service();

/// The identity of the computer stays, and so does the log.
void remove_signin_host();

}  // namespace zelto::helper
