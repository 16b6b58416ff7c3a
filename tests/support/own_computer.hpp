#pragma once

#include <sys/types.h>

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>

#include "platform/programs.hpp"

namespace zelto::test {

/// A computer that a test may install to and break: its files are those of this one with changes that nobody else sees,
/// its processes are its own, and services run there. It shares the network of the test, trusts the local services, and
/// ends with its owner, also when that crashes. Needs the rights of root.
class OwnComputer {
public:
  /// `folder` takes the changes. Throws an `EngineError` when the computer does not start.
  explicit OwnComputer(const std::filesystem::path& folder);
  ~OwnComputer();
  OwnComputer(const OwnComputer&) = delete;
  OwnComputer& operator=(const OwnComputer&) = delete;

  /// Where its files are for the test.
  const std::filesystem::path& root() const { return root_; }

  void put_program(const std::filesystem::path& program, const std::filesystem::path& place) const;

  /// What starts a program there.
  platform::CommandLine inside(const platform::CommandLine& command) const;
  platform::ProgramRun run(const platform::CommandLine& command, Duration limit = std::chrono::seconds(30)) const;

  /// A session as the login service tells of it.
  struct Login {
    std::string session;
    std::string display;
    std::string kind = "user";
    std::uint32_t account = 1000;
    std::string type = "x11";
    int terminal = 7;
  };

  /// From now on this session has the screen and the keyboard; the one before it goes on behind it.
  void bring_to_front(const Login& login);

private:
  void write_session(const Login& login, bool is_active) const;

  pid_t process_ = 0;
  std::string first_process_;  // as this computer numbers it
  std::filesystem::path root_;
  Login front_;
};

}  // namespace zelto::test
