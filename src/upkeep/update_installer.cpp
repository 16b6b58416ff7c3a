/*
 * Moves a downloaded installer to a name of its own, checks who signed it, and launches the script
 * that takes over. The script learns through its environment which process, file, application,
 * folder and log it deals with. Each step throws on failure, so the script starts only after the
 * check has passed.
 */
#include "upkeep/update_installer.hpp"

#include <fmt/format.h>

#include <string>
#include <system_error>
#include <utility>

#include "base/error.hpp"
#include "platform/running_program.hpp"
#include "platform/scripts.hpp"
#include "upkeep/code_signature.hpp"
#include "upkeep/update_folder.hpp"

namespace zelto::upkeep {

void start_update_installer(const std::filesystem::path& downloaded) {
  // Until the script comes to it, another application of this person may download something else to the same place.
  const std::string own_name = fmt::format("{}-{}", platform::process_id(), downloaded.filename().string());
  // For process 4711, `setup.exe` becomes `4711-setup.exe` in the same folder, so the rename does
  // not cross file systems.
  const std::filesystem::path installer = downloaded.parent_path() / own_name;
  std::filesystem::rename(downloaded, installer);
  // Comes after the rename, so the file is judged under the name that the script receives.
  check_update_signer(installer);
  std::error_code missing;
  // With the error code this does not throw but returns an empty path on failure, for which `/`
  // steps in below.
  const std::filesystem::path temporary = std::filesystem::temp_directory_path(missing);
  const platform::Surroundings surroundings{
      .environment = {{"ZELTO_UPDATE_PID", std::to_string(platform::process_id())},
                      {"ZELTO_UPDATE_FILE", installer},
                      {"ZELTO_UPDATE_APP", platform::running_program()},
                      {"ZELTO_UPDATE_FOLDER", platform::start_folder()},
                      {"ZELTO_UPDATE_LOG", update_log_path()},
                      {"ZELTO_UPDATE_CHANNEL", std::nullopt}},
      .folder = temporary.empty() ? "/" : temporary,
      .own_session = true,
  };
  // The words of this application's own start command follow as arguments, from which the script
  // can start it again.
  platform::CommandLine script = platform::shell_command(platform::update_installer_script());
  // Without them an interpreter would not know its program.
  for (std::string& word : platform::start_command()) script.push_back(std::move(word));
  require(platform::launch_program(script, Duration(0), surroundings), "Cannot start the update installer");
}

}  // namespace zelto::upkeep
