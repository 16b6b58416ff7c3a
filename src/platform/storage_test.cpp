#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <regex>
#include <thread>

#include "base/encoding.hpp"
#include "platform/data_protection.hpp"
#include "platform/files.hpp"
#include "platform/folders.hpp"
#include "platform/log.hpp"

namespace zelto::platform {
namespace {

namespace fs = std::filesystem;

/// Gives each test a home of its own.
class Storage : public testing::Test {
protected:
  Storage() {
    char name[] = "/tmp/zelto-storage-XXXXXX";
    home_ = ::mkdtemp(name);
    ::setenv("XDG_DATA_HOME", home_.c_str(), 1);
    ::unsetenv("LOCALAPPDATA");
  }
  ~Storage() override { fs::remove_all(home_); }

  static std::string content(const fs::path& file) {
    std::ifstream stream(file);
    return {std::istreambuf_iterator<char>(stream), {}};
  }

  fs::path home_;
};

TEST_F(Storage, a_file_is_replaced_whole_and_created_once) {
  const fs::path file = home_ / "a" / "b" / "file";
  create_private_folder(file.parent_path());
  replace_file(file, as_bytes("old"));
  replace_file(file, as_bytes("new"));
  EXPECT_FALSE(create_file_once(file, as_bytes("third")));
  EXPECT_EQ(content(file), "new");
  EXPECT_EQ(std::distance(fs::directory_iterator(file.parent_path()), {}), 1);
  struct stat info{};
  ASSERT_EQ(::stat(file.c_str(), &info), 0);
  EXPECT_EQ(info.st_mode & 0777, 0600u);
  ASSERT_EQ(::stat(file.parent_path().parent_path().c_str(), &info), 0);
  EXPECT_EQ(info.st_mode & 0777, 0700u);
}

TEST_F(Storage, reading_stops_at_its_limit_and_at_what_is_no_file) {
  replace_file(home_ / "file", as_bytes("0123456789"));
  EXPECT_EQ(read_file(home_ / "file", 4)->size(), 4u);
  EXPECT_EQ(read_file(home_ / "file", 100)->size(), 10u);
  EXPECT_EQ(read_file(home_ / "none", 100), std::nullopt);
  ASSERT_EQ(::mkfifo((home_ / "pipe").c_str(), 0600), 0);
  for (const char* name : {"pipe", "."}) {
    try {
      read_file(home_ / name, 100);
      FAIL() << name;
    } catch (const FileError& error) {
      EXPECT_EQ(error.step, FileError::Step::not_a_file);
    }
  }
}

/// A writer that dies at any moment leaves the old content or the new one.
TEST_F(Storage, a_killed_writer_leaves_no_torn_file) {
  const fs::path file = home_ / "file";
  const std::string contents[] = {std::string(200'000, 'a'), std::string(100'000, 'b')};
  replace_file(file, as_bytes(contents[0]));
  for (int round = 0; round < 40; ++round) {
    const pid_t writer = ::fork();
    if (writer == 0) {
      ::alarm(5);  // should nobody be left to end it
      for (int i = 0;; ++i) replace_file(file, as_bytes(contents[i % 2]));
    }
    std::this_thread::sleep_for(std::chrono::microseconds(300 + 97 * round));
    ::kill(writer, SIGKILL);
    ::waitpid(writer, nullptr, 0);
    const std::string found = content(file);
    ASSERT_TRUE(found == contents[0] || found == contents[1]) << found.size();
  }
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
      {"Bearer [REDACTED] Bearer [REDACTED_JWT]", "Bearer [REDACTED] Bearer [REDACTED_JWT]"},
      {"https://a/?a=1&access_token=x&b=2#c", "https://a/?a=1&access_token=[REDACTED]&b=2#c"},
      {"https://a/?a=1;secret=x;password=y", "https://a/?a=1;secret=[REDACTED];password=[REDACTED]"},
      {"https://a/?a=b&c&d==&", "https://a/?a=b&c&d==&"},
      {"a  b\n\tc\xc2\xa0", "a b c"},
      {" \n", ""},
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

TEST_F(Storage, lines_of_several_threads_stay_whole_and_hold_no_secret) {
  std::vector<std::thread> writers;
  for (int i = 0; i < 4; ++i) {
    writers.emplace_back([] {
      for (int line = 0; line < 200; ++line) {
        append_log_line("peer", "GET https://a/?x=1&key_token=hidden Bearer hidden password=hidden eyJhidden" +
                                    std::string(20, 'h'));
      }
    });
  }
  for (std::thread& writer : writers) writer.join();
  std::ifstream log(home_ / "Zelto Remote" / "logs" / "zelto-remote.log");
  std::string line;
  int lines = 0;
  for (; std::getline(log, line); ++lines) {
    ASSERT_EQ(line.substr(21),
              "[peer] GET https://a/?x=1&key_token=[REDACTED] Bearer [REDACTED] password=[REDACTED] [REDACTED_JWT]");
  }
  EXPECT_EQ(lines, 800);
}

}  // namespace
}  // namespace zelto::platform
