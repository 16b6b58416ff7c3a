/*
 * Derives the place of the downloads and of their log from the platform's cache folder.
 */
#include "upkeep/update_folder.hpp"

#include "base/error.hpp"
#include "platform/folders.hpp"
#include "platform/small_log.hpp"

namespace zelto::upkeep {

std::filesystem::path update_work_folder() {
  return require(platform::cache_folder(), "Cannot prepare the update download") / "zelto-remote-updates";
}

std::filesystem::path update_log_path() {
  return update_work_folder() / "update.log";
}

// The `try` spans the whole body, so it also catches what `update_log_path` throws when there is
// no cache folder.
void append_update_log(std::string_view message) try {
  platform::append_small_log(update_log_path(), message);
} catch (const EngineError&) {  // no place for it
}

}  // namespace zelto::upkeep
