#include "platform/autostart.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <cerrno>
#include <span>

#include "base/error.hpp"
#include "platform/linux/autostart_entry.hpp"
#include "platform/programs.hpp"
#include "platform/running_program.hpp"
#include "support/test_home.hpp"

namespace zelto::platform {
namespace {

using Autostart = test::TestHome;

TEST_F(Autostart, is_switched_on_and_off) {
  EXPECT_FALSE(autostart_enabled());
  set_autostart(false);
  set_autostart(true);
  set_autostart(true);
  EXPECT_TRUE(autostart_enabled());
  const std::filesystem::path entry = home_ / "autostart" / "zelto-remote.desktop";
  std::string command;
  for (const std::string& word : start_command()) command += '"' + word + "\" ";
  EXPECT_EQ(content(entry), "[Desktop Entry]\nType=Application\nName=Zelto Remote\nExec=" + command + "--autostart\n");
  for (const char* switched_off : {"Hidden=true\n", "X-GNOME-Autostart-enabled=false\n"}) {
    std::ofstream(entry, std::ios::app) << switched_off;
    EXPECT_FALSE(autostart_enabled()) << switched_off;
    set_autostart(true);
    EXPECT_TRUE(autostart_enabled());
  }
  set_autostart(false);
  EXPECT_FALSE(autostart_enabled());
  EXPECT_FALSE(std::filesystem::exists(entry));
}

TEST_F(Autostart, starts_the_application_as_before_when_its_process_has_a_title) {
  const CommandLine before = start_command();
  // As interpreters write it: over their command line, and the rest is cleared.
  const std::span written(program_invocation_name, content("/proc/self/cmdline").size());
  const std::string kept(written.begin(), written.end());
  std::ranges::fill(written, '\0');
  const CommandLine now = start_command();
  std::ranges::copy(kept, written.begin());
  EXPECT_EQ(now, before);
}

TEST_F(Autostart, a_desktop_starts_exactly_the_program) {
  const std::filesystem::path folder = home_ / R"(a b$c\d'`e;f)";
  std::filesystem::create_directory(folder);
  const std::string program = folder / "program";
  std::ofstream(program) << "#!/bin/sh\necho \"$0|$*\" > \"$0.part\"; mv \"$0.part\" \"$0.seen\"\n";
  std::filesystem::permissions(program, std::filesystem::perms::owner_all);
  std::ofstream(home_ / "entry.desktop") << autostart_entry({program});
  ASSERT_EQ(run_program({"gio", "launch", home_ / "entry.desktop"}, std::chrono::seconds(20), 1000).exit_code, 0);
  for (int i = 0; i < 1000 && !std::filesystem::exists(program + ".seen"); ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  EXPECT_EQ(content(program + ".seen"), program + "|--autostart\n");
}

TEST(AutostartEntry, refuses_paths_that_it_cannot_hold) {
  EXPECT_NE(autostart_entry({"/100%/a"}).find("\"/100%%/a\""), std::string::npos);
  for (const char* path : {"/a\"b", "/a\nb", "/a\xc2\x85", "/a\xff"})
    EXPECT_THROW(autostart_entry({path}), EngineError);
}

}  // namespace
}  // namespace zelto::platform
