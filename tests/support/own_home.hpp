#pragma once

#include <cstdlib>
#include <filesystem>
#include <system_error>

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
  ~OwnHome() {
    std::error_code failure;
    int tries = 100;
    do {  // again when a thread that outlives its engine has just written there
      std::filesystem::remove_all(folder_, failure);
    } while (failure == std::errc::directory_not_empty && --tries > 0);
  }
  OwnHome(const OwnHome&) = delete;
  OwnHome& operator=(const OwnHome&) = delete;

  const std::filesystem::path& folder() const { return folder_; }

private:
  std::filesystem::path folder_;
};

}  // namespace zelto::test
