#include "helper/signin_installation.hpp"

#include <filesystem>
#include <system_error>

#include "base/error.hpp"
#include "helper/machine_identity.hpp"
#include "helper/protected_files.hpp"
#include "helper/sas_policy.hpp"
#include "platform/files.hpp"
#include "platform/folders.hpp"
#include "platform/running_program.hpp"
#include "platform/signin_files.hpp"
#include "platform/system_files.hpp"
#include "platform/system_service.hpp"

namespace zelto::helper {
namespace {

namespace fs = std::filesystem;

constexpr const char* service_name = "ZeltoRemoteSignIn";

platform::SystemService service() {
  return {.name = service_name,
          .title = "Zelto Remote sign-in screen access",
          .description =
              "Lets approved Zelto Remote technicians reach this computer at the Windows sign-in screen and send "
              "Ctrl+Alt+Del.",
          .command = {platform::installed_signin_program_path(), "--signin-service"},
          .runtime_folder = "zelto-remote"};
}

void create_program_folder() {
  constexpr const char* sentence = "Cannot create the sign-in screen program folder";
  const fs::path folder = platform::signin_program_folder();
  try {
    platform::create_common_folder(folder);
  } catch (const platform::FileError&) {
    throw EngineError(sentence);
  }
  // Also when this process withholds rights from what it creates: everybody compares the program with their own.
  require(platform::take_for_system(folder), sentence);
}

/// The service goes on with the old program until it is started anew: a full disk leaves the computer reachable.
void copy_program(std::string_view sentence) {
  const fs::path program = platform::running_program();
  const fs::path installed = platform::installed_signin_program_path();
  require(program == installed || platform::replace_program(installed, program), sentence);
}

}  // namespace

platform::FileLock begin_set_up() {
  create_data_folder();
  const fs::path folder = platform::program_data_folder();
  const char* const unprotected = "Cannot protect the Zelto Remote data folder";
  require(platform::take_for_system(folder, platform::print_spool_folder()), unprotected);
  for (const fs::path& file : {machine_identity_path(), platform::signin_settings_path()}) {
    if (fs::exists(fs::symlink_status(file))) protect_signin_file(file);
  }
  // Only the system can open this file, so that nobody else can make a set-up wait.
  const fs::path turn = folder / "set-up.lock";
  try {
    platform::create_file_once(turn, {});
  } catch (const platform::FileError&) {
    throw EngineError(unprotected);
  }
  return platform::lock_file(turn);
}

void install_signin_host(const Install& install) {
  write_file_via_tmp(platform::signin_settings_path(), json::write(install.settings).bytes());
  const wire::SigninStatus status{install.settings.connection_id, install.name};
  require(publish_file(platform::signin_status_path(), json::write(status)), "Cannot write status");
  create_program_folder();
  copy_program("Cannot install the sign-in screen program");
  require(platform::install_service(service()), "Cannot install the sign-in screen service");
  enable_software_sas_policy();
  restart_signin_service();
}

void update_signin_host() {
  require(fs::exists(platform::signin_settings_path()), "Sign-in screen access is not turned on");
  copy_program("Cannot update the sign-in screen program");
  // The system may know the service only as an older version described it.
  require(platform::install_service(service()), "Cannot install the sign-in screen service");
  restart_signin_service();
}

void restart_signin_service() {
  require(platform::restart_service(service_name), "Cannot start the sign-in screen service");
}

void remove_signin_host() {
  std::error_code ignored;
  // First: from here on nobody gets in, whatever stops the rest.
  fs::remove(platform::signin_settings_path(), ignored);
  platform::remove_service(service_name);
  fs::remove_all(platform::signin_program_folder(), ignored);
  undo_software_sas_policy();
  const fs::path folder = platform::program_data_folder();
  for (const fs::path& file : {platform::signin_session_marker_path(), platform::signin_status_path(),
                               folder / "update-pending", folder / "session-wishes.json"}) {
    fs::remove(file, ignored);
  }
  // With the settings there, a service that would not end keeps its host.
  require(!fs::exists(platform::signin_settings_path(), ignored), "Sign-in screen access could not be turned off");
}

}  // namespace zelto::helper
