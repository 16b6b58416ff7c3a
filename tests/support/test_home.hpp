#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "support/own_home.hpp"

namespace zelto::test {

/// Gives each test a home of its own.
class TestHome : public testing::Test {
  OwnHome own_home_;

protected:
  static std::string content(const std::filesystem::path& file) {
    std::ifstream stream(file, std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
  }

  /// The names in a folder, in order.
  static std::vector<std::string> names_in(const std::filesystem::path& folder) {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(folder)) names.push_back(entry.path().filename());
    std::ranges::sort(names);
    return names;
  }

  /// Puts a program of the test before those of the system.
  void add_program(const std::string& name, const std::string& script) const {
    const std::filesystem::path folder = home_ / "programs";
    if (std::filesystem::create_directory(folder)) {
      ::setenv("PATH", (folder.string() + ":" + std::getenv("PATH")).c_str(), 1);
    }
    std::ofstream(folder / name) << "#!/bin/sh\n" << script;
    std::filesystem::permissions(folder / name, std::filesystem::perms::owner_all);
  }

  const std::filesystem::path& home_ = own_home_.folder();
};

}  // namespace zelto::test
