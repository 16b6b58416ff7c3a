#pragma once

#include <cstdlib>
#include <filesystem>

namespace zelto::test {

/// A home folder for one test and the programs that it starts. It goes with everything in it.
class OwnHome {
public:
  OwnHome() {
    char name[] = "/tmp/zelto-home-XXXXXX";
    folder_ = ::mkdtemp(name);
    ::setenv("XDG_DATA_HOME", folder_.c_str(), 1);
    ::setenv("XDG_CONFIG_HOME", folder_.c_str(), 1);
    ::setenv("XDG_CACHE_HOME", (folder_ / "cache").c_str(), 1);
    ::unsetenv("LOCALAPPDATA");
    ::setenv("PULSE_SERVER", "unix:/dev/null", 1);  // nobody sits there to hear it
  }
  ~OwnHome() { std::filesystem::remove_all(folder_); }
  OwnHome(const OwnHome&) = delete;
  OwnHome& operator=(const OwnHome&) = delete;

  const std::filesystem::path& folder() const { return folder_; }

private:
  std::filesystem::path folder_;
};

}  // namespace zelto::test
