#include "platform/linux/active_display.hpp"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "support/own_run.hpp"

namespace zelto::platform {
namespace {

void write_session(const std::string& name, const std::string& display, bool is_active) {
  std::ofstream("/run/systemd/sessions/" + name)
      << "UID=1000\nUSER=somebody\nACTIVE=" << is_active << "\nSTATE=" << (is_active ? "active" : "online")
      << "\nREMOTE=0\nTYPE=x11\nCLASS=user\nSEAT=seat0\nDISPLAY=" << display << "\n";
}

TEST(ActiveDisplay, IsTheOneWhoseSessionHasTheScreen) {
  const bool could_hide_run = test::with_own_run([] {
    const std::string display = ":7.0";
    ActiveDisplay active(display);
    EXPECT_EQ(active(), display) << "no login service";

    std::filesystem::create_directories("/run/systemd/sessions");
    write_session("c1", ":17", true);
    EXPECT_EQ(active(), display) << "nobody's session, like a server for tests";
    write_session("2", ":7", true);
    EXPECT_EQ(active(), display);
    write_session("2", ":7", false);
    EXPECT_EQ(active(), tl::unexpected(Failure::access_denied())) << "the other session is in front";

    std::filesystem::remove("/run/systemd/sessions/2");
    write_session("3", ":7", true);
    EXPECT_EQ(active(), display) << "logged in again";
    write_session("1", ":7", false);
    write_session("c4", ":7", false);
    EXPECT_EQ(active(), display) << "sessions of the sign-in screen linger on the same server";
    write_session("3", ":7", false);
    write_session("c4", ":7", true);
    EXPECT_EQ(active(), display) << "the other session has the server now";
    EXPECT_EQ(ActiveDisplay("elsewhere:17")(), "elsewhere:17");
    EXPECT_EQ(ActiveDisplay("")(), tl::unexpected(Failure::not_found()));
  });
  if (!could_hide_run) GTEST_SKIP() << "needs the right to mount";
}

}  // namespace
}  // namespace zelto::platform
