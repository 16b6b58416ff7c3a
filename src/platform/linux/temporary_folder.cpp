#include "platform/temporary_folder.hpp"

#include <cerrno>
#include <cstdlib>
#include <string>
#include <system_error>

#include "platform/files.hpp"

namespace zelto::platform {

TemporaryFolder::TemporaryFolder() {
  std::error_code failure;
  std::string name = std::filesystem::temp_directory_path(failure) / ".tmpXXXXXX";
  if (failure) throw FileError(FileError::Step::create_folder, failure.value());
  if (::mkdtemp(name.data()) == nullptr) throw FileError(FileError::Step::create_folder, errno);
  path_ = name;
}

TemporaryFolder::~TemporaryFolder() {
  std::error_code ignored;
  std::filesystem::remove_all(path_, ignored);
}

}  // namespace zelto::platform
