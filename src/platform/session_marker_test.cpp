#include "platform/session_marker.hpp"

#include <gtest/gtest.h>
#include <unistd.h>

#include <regex>

#include "support/test_home.hpp"

namespace zelto::platform {
namespace {

using namespace std::chrono_literals;
using Step = SessionMarkerSchedule::Step;

TEST(SessionMarkerSchedule, renews_in_time_and_removes_once) {
  SessionMarkerSchedule schedule;
  const struct {
    bool active;
    std::chrono::seconds at;
    Step expected;
  } calls[] = {
      {false, 0s, Step::remove}, {false, 1s, Step::nothing}, {true, 2s, Step::write},     {true, 21s, Step::nothing},
      {true, 22s, Step::write},  {false, 23s, Step::remove}, {false, 60s, Step::nothing}, {true, 61s, Step::write},
  };
  for (const auto& [active, at, expected] : calls)
    EXPECT_EQ(schedule.next(active, BootInstant(at)), expected) << at.count();
}

using SessionMarker = test::TestHome;

TEST_F(SessionMarker, tells_since_when_and_goes_with_the_session) {
  const auto file = user_session_marker_path();
  write_user_session_marker(true);
  EXPECT_TRUE(std::regex_match(content(*file), std::regex(R"(\{"at":\d{10}\})")));
  EXPECT_FALSE(another_user_session_active()) << "the own session counts for nobody here";
  write_user_session_marker(false);
  EXPECT_FALSE(std::filesystem::exists(*file));
}

TEST_F(SessionMarker, only_fresh_files_of_their_own_users_count) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can write files for others";
  constexpr uid_t other = 12345;
  const auto marks = [&](const std::string& name, uid_t owner, std::chrono::seconds age) {
    const std::filesystem::path file = home_ / name;
    std::ofstream(file).flush();
    EXPECT_EQ(::lchown(file.c_str(), owner, owner), 0);
    std::filesystem::last_write_time(file, std::filesystem::file_time_type::clock::now() - age);
    const bool counts = another_user_session_active(home_);
    std::filesystem::remove(file);
    return counts;
  };
  EXPECT_TRUE(marks("zelto-remote-session-12345", other, 85s));
  EXPECT_TRUE(marks("zelto-remote-session-12345", other, -1000s)) << "a clock was set back";
  EXPECT_FALSE(marks("zelto-remote-session-12345", other, 92s));
  EXPECT_FALSE(marks("zelto-remote-session-12345", 0, 0s)) << "written by somebody else";
  EXPECT_FALSE(marks("zelto-remote-session-0", 0, 0s)) << "the own one";
  EXPECT_FALSE(marks("zelto-remote-session-12345x", other, 0s));
  EXPECT_FALSE(marks("other", other, 0s));
}

}  // namespace
}  // namespace zelto::platform
