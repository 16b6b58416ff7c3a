#include "helper/protected_files.hpp"

#include <system_error>

#include "base/error.hpp"
#include "platform/files.hpp"
#include "platform/folders.hpp"
#include "platform/system_files.hpp"

namespace zelto::helper {

void create_data_folder() try {
  platform::create_common_folder(platform::program_data_folder());
} catch (const platform::FileError&) {
  throw EngineError("Cannot create the Zelto Remote data folder");
}

void protect_signin_file(const std::filesystem::path& file) {
  require(platform::keep_for_system(file), "Cannot protect the sign-in screen files");
}

void write_file_via_tmp(const std::filesystem::path& file, BytesView content) {
  create_data_folder();
  try {
    platform::replace_file(file, content);
  } catch (const platform::FileError&) {
    throw EngineError("Cannot write the sign-in screen settings");
  }
}

bool publish_file(const std::filesystem::path& file, std::string_view content) try {
  platform::replace_file(file, as_bytes(content), platform::Flush::yes, platform::Readers::everybody);
  return true;
} catch (const platform::FileError&) {
  return false;
}

}  // namespace zelto::helper
