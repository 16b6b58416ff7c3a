#include "platform/console.hpp"

#include <gtest/gtest.h>
#include <sys/mount.h>

#include <filesystem>
#include <fstream>

#include "platform/scripted/virtual_server.hpp"
#include "support/own_run.hpp"

namespace zelto::platform {
namespace {

TEST(Console, IsThatOfASignInScreenWithoutASession) {
  std::string terminal;
  std::ifstream("/sys/class/tty/tty0/active") >> terminal;
  if (terminal.empty()) GTEST_SKIP() << "needs a terminal";
  const bool has_own_run = test::with_own_run([&] {
    std::filesystem::create_directories("/run/systemd/seats");
    std::ofstream("/run/systemd/seats/seat0") << "IS_SEAT0=1\n";
    // The terminal in front may have a server of this computer.
    const char* const servers = "/tmp/.X11-unix";
    std::filesystem::create_directories(servers);
    ASSERT_EQ(mount("tmpfs", servers, "tmpfs", 0, nullptr), 0);
    const VirtualServer elsewhere({640, 480, {"-fp", "vt99"}});
    EXPECT_FALSE(present_console());
    const VirtualServer server({640, 480, {"-fp", "vt" + terminal.substr(3)}});
    const auto console = present_console();
    ASSERT_TRUE(console);
    EXPECT_EQ(console->display, server.display());
    EXPECT_FALSE(console->has_user);
  });
  if (!has_own_run) GTEST_SKIP() << "needs the right to mount";
}

}  // namespace
}  // namespace zelto::platform
