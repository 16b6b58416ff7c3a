#pragma once

#include <filesystem>

namespace zelto::platform {

/// An empty folder of its own in the system's place for temporary files. Nobody but this person can enter it. It goes
/// with this object, and everything in it too.
class TemporaryFolder {
public:
  TemporaryFolder();  // throws `FileError`
  TemporaryFolder(const TemporaryFolder&) = delete;
  TemporaryFolder& operator=(const TemporaryFolder&) = delete;
  ~TemporaryFolder();

  const std::filesystem::path& path() const { return path_; }

private:
  std::filesystem::path path_;
};

}  // namespace zelto::platform
