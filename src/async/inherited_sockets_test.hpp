#pragma once

#include <fcntl.h>

#include <filesystem>
#include <set>
#include <string>

namespace zelto::async {

/// For tests: the sockets of this process that a program started now would get.
inline std::set<int> inherited_sockets() {
  std::set<int> sockets;
  for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
    std::error_code gone;
    const std::string target = std::filesystem::read_symlink(entry.path(), gone).string();
    const int number = std::stoi(entry.path().filename().string());
    if (target.starts_with("socket:") && (fcntl(number, F_GETFD) & FD_CLOEXEC) == 0) sockets.insert(number);
  }
  return sockets;
}

}  // namespace zelto::async
