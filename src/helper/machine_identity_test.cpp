#include "helper/machine_identity.hpp"

#include <sys/stat.h>

#include <set>

#include "base/error.hpp"
#include "helper/protected_files.hpp"
#include "support/processes.hpp"
#include "support/test_home.hpp"

namespace zelto::helper {
namespace {

namespace fs = std::filesystem;

class MachineIdentity : public test::TestHome {
protected:
  MachineIdentity() { ::setenv("ProgramData", home_.c_str(), 1); }
  ~MachineIdentity() override { ::unsetenv("ProgramData"); }

  static std::string failure(bool create) {
    try {
      load_or_create_machine_identity(create);
      return "";
    } catch (const EngineError& error) {
      return error.what();
    }
  }

  static mode_t rights(const fs::path& file) {
    struct stat info{};
    EXPECT_EQ(::lstat(file.c_str(), &info), 0) << file;
    return info.st_mode & 07777;
  }

  const fs::path folder_ = home_ / "zelto-remote";
  const fs::path file_ = folder_ / "machine-identity-v1.dpapi";
};

TEST_F(MachineIdentity, is_made_by_the_set_up_only_and_never_replaced) {
  EXPECT_EQ(failure(false), "The sign-in screen identity is not installed");
  EXPECT_FALSE(fs::exists(folder_));
  const PublicKey key = load_or_create_machine_identity(true).public_key();
  EXPECT_EQ(load_or_create_machine_identity(false).public_key(), key);
  EXPECT_EQ(rights(folder_), 0755u) << "everybody reads the public files there";
  EXPECT_EQ(rights(file_), 0600u);
  EXPECT_EQ(rights(folder_ / "machine.key"), 0600u);

  const std::string stored = content(file_);
  fs::rename(folder_ / "machine.key", home_ / "machine.key");
  EXPECT_EQ(failure(true), "Windows user DPAPI failed (HRESULT(0x8009000B)); identity was not replaced");
  fs::rename(home_ / "machine.key", folder_ / "machine.key");
  std::ofstream(file_) << "damaged";
  EXPECT_EQ(failure(true), "Windows user DPAPI failed (HRESULT(0x8007000D)); identity was not replaced");
  EXPECT_EQ(content(file_), "damaged");
  std::ofstream(file_) << stored;
  EXPECT_EQ(load_or_create_machine_identity(true).public_key(), key);
}

TEST_F(MachineIdentity, is_one_however_many_make_it_at_once) {
  for (int round = 0; round < 100; ++round) {
    fs::remove_all(folder_);
    const auto made = test::run_processes(2, [&](int process) {
      const auto key = load_or_create_machine_identity(true).public_key();
      std::ofstream(home_ / std::to_string(process)) << as_text(key);
      return 0;
    });
    EXPECT_EQ(made, (std::vector{0, 0}));
    const auto key = load_or_create_machine_identity(false).public_key();
    ASSERT_EQ(content(home_ / "0"), as_text(key)) << round;
    ASSERT_EQ(content(home_ / "1"), as_text(key)) << round;
  }
}

TEST_F(MachineIdentity, protected_files_are_never_open_to_others) {
  const fs::path file = folder_ / "signin-host.json";
  write_file_via_tmp(file, as_bytes("one"));
  EXPECT_EQ(rights(file), 0600u);
  fs::permissions(file, fs::perms::all);
  write_file_via_tmp(file, as_bytes("two"));
  EXPECT_EQ(rights(file), 0600u);
  fs::permissions(file, fs::perms::all);
  protect_signin_file(file);
  EXPECT_EQ(rights(file), 0600u);
  EXPECT_EQ(content(file), "two");
  EXPECT_EQ(names_in(folder_), std::vector<std::string>{"signin-host.json"});

  fs::create_symlink(file, folder_ / "link");
  EXPECT_THROW(protect_signin_file(folder_ / "link"), EngineError);
  fs::remove(file);
  fs::create_directory(file);
  EXPECT_THROW(write_file_via_tmp(file, as_bytes("three")), EngineError);
}

}  // namespace
}  // namespace zelto::helper
