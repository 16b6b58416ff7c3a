/*
 * Makes a new folder below `/tmp`, points `XDG_DATA_HOME` to it and finally deletes it with its
 * contents.
 */
#include "support/own_home.hpp"

#include <cstdlib>

namespace zelto::test {

OwnHome::OwnHome() {
  char name[] = "/tmp/zelto-home-XXXXXX";
  folder_ = ::mkdtemp(name);
  ::setenv("XDG_DATA_HOME", folder_.c_str(), 1);
  ::unsetenv("LOCALAPPDATA");
}

OwnHome::~OwnHome() {
  std::filesystem::remove_all(folder_);
}

}  // namespace zelto::test
