#pragma once

#include <filesystem>

namespace zelto::test {

/// A home folder for one test and the programs that it starts. It goes with everything in it.
class OwnHome {
public:
  OwnHome();
  ~OwnHome();
  OwnHome(const OwnHome&) = delete;
  OwnHome& operator=(const OwnHome&) = delete;

  const std::filesystem::path& folder() const { return folder_; }

private:
  std::filesystem::path folder_;
};

}  // namespace zelto::test
