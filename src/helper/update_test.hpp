#pragma once

#include <sys/stat.h>

#include "platform/folders.hpp"
#include "platform/signin_files.hpp"
#include "support/local_services.hpp"
#include "support/test_home.hpp"

namespace zelto::helper {

/// A computer on which access at the sign-in screen is set up, beside an update store. What is installed can only say
/// its version, and its services are never really started.
class UpdateTest : public test::TestHome {
protected:
  UpdateTest() {
    for (const char* name : {"ProgramData", "ProgramFiles"}) ::setenv(name, home_.c_str(), 1);
    std::filesystem::create_directories(platform::program_data_folder());
    std::filesystem::create_directories(platform::signin_program_folder());
    install("old");
    add_program("systemctl", "echo \"$*\" >>'" + (home_ / "started").string() + "'\n");
  }
  ~UpdateTest() override {
    for (const char* name : {"ProgramData", "ProgramFiles"}) ::unsetenv(name);
  }

  void install(const std::string& program) const {
    std::ofstream(platform::installed_signin_program_path()) << program;
  }

  /// "old" or "new".
  std::string installed() const {
    const std::string program = content(platform::installed_signin_program_path());
    return program.starts_with("#!") ? "new" : program;
  }

  std::string log() const { return content(platform::signin_host_log_path()); }
  std::string started() const { return content(home_ / "started"); }

  /// `more` is what else the release says, right or wrong, as members of a JSON object.
  void publish(const std::string& more = "", const std::string& version = "2.3.0") {
    const std::string program = R"({"program":"#!/bin/sh\necho Zelto Remote )" + version + R"(; exit\n")";
    services_.control("release", json::read<json::Value>(program + more + "}"));
  }

  test::LocalServices services_;
};

}  // namespace zelto::helper
