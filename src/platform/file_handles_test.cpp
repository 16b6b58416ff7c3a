#include "platform/file_handles.hpp"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstddef>
#include <fstream>
#include <functional>
#include <optional>
#include <thread>

#include "support/test_home.hpp"

namespace zelto::platform {
namespace {

namespace fs = std::filesystem;

class FileHandles : public test::TestHome {
protected:
  void write(const char* name, std::string_view text) const { std::ofstream(home_ / name) << text; }

  UnpublishedFile unpublished(const char* random = "1", bool has_name = true) const {
    return {home_, {".new-", random, ".part", has_name}};
  }

  /// The step at which something is refused.
  static std::optional<FileError::Step> refusal(const std::function<void()>& attempt) {
    try {
      attempt();
    } catch (const FileError& error) {
      return error.step;
    }
    return std::nullopt;
  }
};

TEST_F(FileHandles, only_a_regular_file_is_read_and_none_behind_a_link) {
  write("file", "content");
  fs::create_directory(home_ / "folder");
  fs::create_symlink("file", home_ / "link");
  ASSERT_EQ(::mkfifo((home_ / "pipe").c_str(), 0600), 0);
  for (const char* name : {"folder", "link", "pipe"}) {
    EXPECT_EQ(refusal([&] { SourceFile(home_ / name); }), FileError::Step::not_a_file) << name;
  }
  EXPECT_EQ(refusal([&] { SourceFile(home_ / "nothing"); }), FileError::Step::open);
  EXPECT_EQ(refusal([&] { UnpublishedFile(home_ / "file", {"", "x", ""}); }), FileError::Step::not_a_file);
  fs::create_symlink("folder", home_ / "way");
  EXPECT_EQ(refusal([&] { UnpublishedFile(home_ / "way/", {"", "x", ""}); }), FileError::Step::not_a_file);

  std::uint8_t bytes[5] = {};
  const SourceFile file(home_ / "file");
  EXPECT_EQ(file.size(), 7u);
  EXPECT_EQ(file.read(4, bytes), 3u);
  EXPECT_EQ(as_text(BytesView(bytes).first(3)), "ent");
}

TEST_F(FileHandles, every_change_of_a_source_shows) {
  const fs::path file = home_ / "file";
  const struct {
    const char* name;
    bool is_change;
    std::function<void()> action;
  } cases[] = {
      {"read", false, [&] { content(file); }},
      {"linked", false, [&] { fs::create_hard_link(file, home_ / "copy"); }},
      {"longer", true, [&] { std::ofstream(file, std::ios::app) << "more"; }},
      {"other content", true, [&] { write("file", "CONTENT"); }},
      {"other permissions", true, [&] { fs::permissions(file, fs::perms::owner_read); }},
      {"replaced", true, [&] { write("new", "content"), fs::rename(home_ / "new", file); }},
      {"deleted", true, [&] { fs::remove(file); }},
  };
  for (const auto& [name, is_change, action] : cases) {
    fs::remove(file);
    write("file", "content");
    fs::last_write_time(file, fs::file_time_type::clock::now() - std::chrono::hours(1));
    const SourceFile source(file);
    ASSERT_TRUE(source.is_unchanged());
    action();
    EXPECT_NE(source.is_unchanged(), is_change) << name;
  }
}

TEST_F(FileHandles, a_file_gets_its_name_when_it_is_whole_and_takes_no_other_ones) {
  write("taken", "older");
  fs::create_symlink("nowhere", home_ / "dangling");
  for (const bool has_name : {true, false}) {
    UnpublishedFile file = unpublished("1", has_name);
    file.write(3, as_bytes("def"));
    file.write(0, as_bytes("abc"));
    file.flush();
    EXPECT_EQ(file.size(), 6u);
    EXPECT_TRUE(file.is_intact());
    EXPECT_FALSE(file.publish("taken"));
    EXPECT_FALSE(file.publish("dangling"));
    const mode_t mask = ::umask(027);
    EXPECT_TRUE(file.publish("whole"));
    ::umask(mask);
    file.discard();
    file.discard();
    EXPECT_EQ(names_in(home_), (std::vector<std::string>{"dangling", "taken", "whole"}));
    EXPECT_EQ(content(home_ / "taken"), "older");
    EXPECT_EQ(content(home_ / "whole"), "abcdef");
    EXPECT_EQ(fs::status(home_ / "whole").permissions(), fs::perms{0640});
    fs::remove(home_ / "whole");
  }
}

/// Lets the calling thread find a disk that gives no file two names, and may only rename over others.
void forbid_links_and_careful_renames(bool also_careful_renames) {
  const auto word = [](std::size_t offset) { return static_cast<std::uint32_t>(offset); };
  const auto refuse = [](int error) { return SECCOMP_RET_ERRNO | static_cast<std::uint32_t>(error); };
  sock_filter steps[] = {
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, word(offsetof(seccomp_data, nr))),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_linkat, 0, 1),
      BPF_STMT(BPF_RET | BPF_K, refuse(EPERM)),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_renameat2, 0, 3),
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, word(offsetof(seccomp_data, args[4]))),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, 0, 1, 0),
      BPF_STMT(BPF_RET | BPF_K, also_careful_renames ? refuse(EINVAL) : SECCOMP_RET_ALLOW),
      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
  };
  const sock_fprog program{std::size(steps), steps};
  ASSERT_EQ(::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
  ASSERT_EQ(::prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program), 0);
}

TEST_F(FileHandles, a_file_gets_its_name_on_disks_that_can_do_little) {
  write("taken", "older");
  for (const bool forbids_more : {false, true}) {
    std::thread([&] {
      forbid_links_and_careful_renames(forbids_more);
      UnpublishedFile file = unpublished();
      file.write(0, as_bytes("abc"));
      EXPECT_FALSE(file.publish("taken"));
      EXPECT_TRUE(file.publish("whole"));
      file.discard();
    }).join();
    EXPECT_EQ(names_in(home_), (std::vector<std::string>{"taken", "whole"}));
    EXPECT_EQ(content(home_ / "taken"), "older");
    EXPECT_EQ(content(home_ / "whole"), "abc");
    fs::remove(home_ / "whole");
  }
}

TEST_F(FileHandles, an_unpublished_file_knows_what_others_did_to_its_name) {
  const fs::path name = home_ / ".new-1.part";
  UnpublishedFile linked = unpublished();
  fs::create_hard_link(name, home_ / "another");
  EXPECT_FALSE(linked.is_intact());
  linked.discard();
  EXPECT_FALSE(fs::exists(name));

  UnpublishedFile replaced = unpublished();
  fs::remove(name);
  EXPECT_FALSE(replaced.is_intact());
  write(".new-1.part", "somebody's");
  EXPECT_FALSE(replaced.is_intact());
  replaced.discard();
  EXPECT_EQ(content(name), "somebody's");
}

TEST_F(FileHandles, an_unpublished_file_is_left_where_nobody_may_delete) {
  UnpublishedFile file = unpublished();
  fs::permissions(home_, fs::perms::owner_read | fs::perms::owner_exec);
  EXPECT_EQ(refusal([&] { file.discard(); }), std::nullopt);
  fs::permissions(home_, fs::perms::owner_all);
}

TEST_F(FileHandles, what_a_killed_program_left_goes_with_the_next_file) {
  const auto make_old = [&](const char* name, int hours = 9) {
    fs::last_write_time(home_ / name, fs::file_time_type::clock::now() - std::chrono::hours(hours));
  };
  const pid_t child = ::fork();
  if (child == 0) {
    const UnpublishedFile left = unpublished("1");
    ::kill(::getpid(), SIGKILL);
  }
  ::waitpid(child, nullptr, 0);
  const UnpublishedFile living = unpublished("2");
  write(".new-333.part", "");
  for (const char* name : {".new-1.part", ".new-2.part", ".new-333.part"}) make_old(name);
  write(".new-3.part", "");
  make_old(".new-3.part", 7);  // another computer may still write it
  unpublished("4", false).discard();
  EXPECT_EQ(names_in(home_), (std::vector<std::string>{".new-2.part", ".new-3.part", ".new-333.part"}));
}

}  // namespace
}  // namespace zelto::platform
