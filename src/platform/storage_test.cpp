#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <csignal>
#include <fstream>
#include <regex>
#include <thread>

#include "base/encoding.hpp"
#include "platform/data_protection.hpp"
#include "platform/file_lock.hpp"
#include "platform/files.hpp"
#include "platform/folders.hpp"
#include "platform/log.hpp"
#include "platform/small_log.hpp"
#include "support/processes.hpp"
#include "support/test_home.hpp"

namespace zelto::platform {
namespace {

namespace fs = std::filesystem;

using Storage = test::TestHome;

TEST_F(Storage, a_file_is_replaced_whole_and_created_once) {
  const fs::path file = home_ / "a" / "b" / "file";
  create_private_folder(file.parent_path());
  replace_file(file, as_bytes("old"));
  replace_file(file, as_bytes("new"));
  EXPECT_FALSE(create_file_once(file, as_bytes("third")));
  EXPECT_EQ(content(file), "new");
  EXPECT_EQ(names_in(file.parent_path()), std::vector<std::string>{"file"});
  struct stat info{};
  ASSERT_EQ(::stat(file.c_str(), &info), 0);
  EXPECT_EQ(info.st_mode & 0777, 0600u);
  ASSERT_EQ(::stat(file.parent_path().parent_path().c_str(), &info), 0);
  EXPECT_EQ(info.st_mode & 0777, 0700u);
}

TEST_F(Storage, reading_stops_at_its_limit_and_at_what_is_no_file) {
  replace_file(home_ / "file", as_bytes("0123456789"));
  EXPECT_EQ(as_text(*read_file(home_ / "file", 4)), "0123");
  EXPECT_EQ(as_text(*read_file(home_ / "file", 100)), "0123456789");
  EXPECT_EQ(as_text(*read_file_tail(home_ / "file", 4)), "6789");
  EXPECT_EQ(as_text(*read_file_tail(home_ / "file", 100)), "0123456789");
  EXPECT_EQ(read_file(home_ / "none", 100), std::nullopt);
  ASSERT_EQ(::mkfifo((home_ / "pipe").c_str(), 0600), 0);
  const std::pair<const char*, FileError::Step> cases[] = {{"pipe", FileError::Step::not_a_file},
                                                           {".", FileError::Step::open}};
  for (const auto& [name, step] : cases) {
    try {
      read_file(home_ / name, 100);
      FAIL() << name;
    } catch (const FileError& error) {
      EXPECT_EQ(error.step, step);
    }
  }
}

TEST_F(Storage, a_lock_holds_between_processes_and_ends_with_its_holder) {
  const auto is_free = [&] {
    return test::run_processes(1, [&](int) { return try_lock_file(home_ / "lock") ? 1 : 0; }) == std::vector{1};
  };
  EXPECT_TRUE(is_free());
  EXPECT_TRUE(is_free()) << "the first holder is gone";
  FileLock lock = try_lock_file(home_ / "lock");
  EXPECT_FALSE(try_lock_file(home_ / "lock"));
  EXPECT_FALSE(is_free());
  for (const auto fork : {::fork, ::_Fork}) {  // the second one tells nobody, as if it came while the lock was opened
    const pid_t forked = fork();
    if (forked == 0) ::_exit(::pause());
    std::thread waiting([&] { lock_file(home_ / "lock"); });
    lock.reset();
    waiting.join();
    EXPECT_TRUE(is_free());
    ::kill(forked, SIGKILL);
    ::waitpid(forked, nullptr, 0);
    lock = try_lock_file(home_ / "lock");
  }
  EXPECT_TRUE(lock_file(home_ / "nothing to lock"));
}

TEST_F(Storage, a_killed_writer_leaves_the_old_file_or_the_new_one) {
  const fs::path file = home_ / "file";
  replace_file(file, as_bytes("old"));
  bool was_replaced = false;
  const int deaths = test::kill_at_each_step([&] { replace_file(file, as_bytes("new")); },
                                             [&] {
                                               const std::string found = content(file);
                                               EXPECT_TRUE(found == "old" || found == "new") << found;
                                               was_replaced |= found == "new";
                                               remove_file(file);
                                               replace_file(file, as_bytes("old"));
                                             });
  EXPECT_GT(deaths, 10);
  EXPECT_TRUE(was_replaced);
}

TEST_F(Storage, what_killed_writers_left_is_cleared_away) {
  const fs::path file = home_ / "file";
  const std::string leftover = ".file-" + std::string(32, 'a') + ".tmp";
  const auto leave = [&](std::chrono::hours age) {
    std::ofstream(home_ / leftover) << "half";
    fs::last_write_time(home_ / leftover, fs::file_time_type::clock::now() - age);
  };
  leave(std::chrono::hours(0));
  replace_file(file, as_bytes("new"));
  EXPECT_EQ(names_in(home_), (std::vector<std::string>{leftover, "file"})) << "its writer may still be at work";
  leave(std::chrono::hours(2));
  replace_file(file, as_bytes("new"));
  EXPECT_EQ(names_in(home_), std::vector<std::string>{"file"});
  leave(std::chrono::hours(0));
  remove_file(file);
  EXPECT_EQ(names_in(home_), std::vector<std::string>{});
}

TEST_F(Storage, a_full_disk_keeps_the_old_file) {
  const fs::path file = home_ / "file";
  replace_file(file, as_bytes("old"));
  const auto codes = test::run_processes(1, [&](int) {
    ::signal(SIGXFSZ, SIG_IGN);
    const rlimit space{1000, 1000};
    ::setrlimit(RLIMIT_FSIZE, &space);
    try {
      replace_file(file, Bytes(2000));
    } catch (const FileError& error) {
      return error.step == FileError::Step::write ? 1 : 2;
    }
    return 0;
  });
  EXPECT_EQ(codes, std::vector<int>{1});
  EXPECT_EQ(content(file), "old");
  EXPECT_EQ(names_in(home_), std::vector<std::string>{"file"});
}

TEST_F(Storage, a_small_log_begins_anew_when_it_is_full) {
  const fs::path file = home_ / "new folder" / "file";
  append_small_log(file, "first");
  append_small_log(file, "second");
  EXPECT_THAT(content(file), testing::MatchesRegex("[0-9]{10} first\n[0-9]{10} second\n"));
  std::ofstream(file) << std::string(70'000, 'x');
  append_small_log(file, "third");
  EXPECT_THAT(content(file), testing::MatchesRegex("[0-9]{10} third\n"));
  append_small_log(home_, "what can't be written is lost");
}

TEST_F(Storage, protected_data_tells_damage_from_a_foreign_key) {
  const Bytes blob = protect_data(as_bytes("a secret"), ProtectionScope::user);
  EXPECT_EQ(as_text(unprotect_data(blob, ProtectionScope::user)), "a secret");
  const auto code_of = [](const Bytes& blob) {
    try {
      unprotect_data(blob, ProtectionScope::user);
      return 0u;
    } catch (const ProtectionError& error) {
      return error.code;
    }
  };
  Bytes damaged = blob;
  damaged.back() ^= 1;
  EXPECT_EQ(code_of(damaged), ProtectionError::damaged);
  EXPECT_EQ(code_of({1, 2, 3}), ProtectionError::damaged);
  fs::remove_all(home_ / "zelto-remote-keys");
  EXPECT_EQ(code_of(blob), ProtectionError::foreign_key);
  protect_data(as_bytes("another"), ProtectionScope::user);
  EXPECT_EQ(code_of(blob), ProtectionError::foreign_key);
}

TEST(Log, masks_secrets_word_by_word) {
  const std::string token = "eyJ" + std::string(22, 'x');
  const std::pair<std::string, std::string> cases[] = {
      {"refresh_token=abc user=me", "refresh_token=[REDACTED] user=me"},
      {"PASSWORD=abc", "PASSWORD=[REDACTED]"},
      {token + " " + token.substr(1), "[REDACTED_JWT] " + token.substr(1)},
      {token.substr(0, 24), token.substr(0, 24)},
      {"authorization: bearer opaque next", "authorization: Bearer [REDACTED] next"},
      {"Bearer " + token, "Bearer [REDACTED_JWT]"},
      {"Authorization:Bearer opaque next", "Authorization:Bearer [REDACTED] next"},
      {"authorization=bearer opaque next", "authorization=[REDACTED] [REDACTED] next"},
      {"forbearer opaque", "forbearer opaque"},
      {"Bearer [REDACTED] Bearer [REDACTED_JWT]", "Bearer [REDACTED] Bearer [REDACTED_JWT]"},
      {"https://a/?a=1&access_token=x&b=2#c", "https://a/?a=1&access_token=[REDACTED]&b=2#c"},
      {"https://a/?a=1;secret=x;password=y", "https://a/?a=1;secret=[REDACTED];password=[REDACTED]"},
      {"https://a/?a=b&c&d==&", "https://a/?a=b&c&d==&"},
      {"a  b\n\tc\xc2\xa0", "a b c"},
      {" \n", ""},
      {"\xff Bearer opaque", "\xef\xbf\xbd Bearer [REDACTED]"},
  };
  for (const auto& [message, masked] : cases) {
    EXPECT_EQ(redact_log_secrets(message), masked);
    EXPECT_EQ(redact_log_secrets(masked), masked);
  }
}

TEST_F(Storage, the_log_rotates_and_keeps_three_generations) {
  const fs::path folder = home_ / "Zelto Remote" / "logs";
  append_log_line("session", "first");
  EXPECT_TRUE(std::regex_match(content(folder / "zelto-remote.log"),
                               std::regex(R"(\d{4}-\d\d-\d\dT\d\d:\d\d:\d\dZ \[session\] first\n)")));
  for (int i = 1; i <= 4; ++i) {
    append_log_line("session", std::to_string(i));
    fs::resize_file(folder / "zelto-remote.log", 5'242'880);
  }
  append_log_line("session", "last");
  EXPECT_NE(content(folder / "zelto-remote.log").find("last"), std::string::npos);
  EXPECT_NE(content(folder / "zelto-remote.log.1").find("[session] 4"), std::string::npos);
  EXPECT_NE(content(folder / "zelto-remote.log.3").find("[session] 2"), std::string::npos);
  EXPECT_FALSE(fs::exists(folder / "zelto-remote.log.4"));
}

}  // namespace
}  // namespace zelto::platform
