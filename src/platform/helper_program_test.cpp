#include "platform/helper_program.hpp"

#include <chrono>
#include <thread>

#include "base/error.hpp"
#include "support/test_home.hpp"

namespace zelto::platform {
namespace {

using namespace std::chrono_literals;

/// The helper program is this very program, and does what one of the tests below says.
class ElevatedHelper : public test::TestHome {
protected:
  /// `pkexec` is how the person answers.
  std::string run(const std::string& pkexec, const std::string& work, Duration patience = 20s) const {
    add_program("pkexec", "shift\n" + pkexec);
    try {
      run_elevated_helper({"--gtest_also_run_disabled_tests", "--gtest_filter=HelperWork.DISABLED_" + work}, patience);
      return "done";
    } catch (const EngineError& error) {
      return error.what();
    }
  }
};

TEST(HelperWork, DISABLED_succeeds) {}
TEST(HelperWork, DISABLED_fails) {
  FAIL();
}
TEST(HelperWork, DISABLED_takes_a_second) {
  std::this_thread::sleep_for(1s);
}

TEST_F(ElevatedHelper, has_its_time_only_from_the_moment_on_in_which_the_person_agrees) {
  constexpr const char* agrees = "exec \"$@\"";
  constexpr const char* failed = "The administrator step failed";
  EXPECT_EQ(run(agrees, "succeeds"), "done");
  EXPECT_EQ(run(agrees, "fails"), failed);
  EXPECT_EQ(run(agrees, "takes_a_second", 200ms), failed);
  EXPECT_EQ(run("sleep 1; exec \"$@\"", "succeeds", 900ms), "done");
  EXPECT_EQ(run("exit 126", "succeeds"), "Administrator approval was declined");
  EXPECT_EQ(run("sleep 0.3; exit 127", "succeeds"), "Administrator approval was declined");
  const std::string path = std::getenv("PATH");
  ::setenv("PATH", "/nowhere", 1);
  EXPECT_EQ(run(agrees, "succeeds"), "Administrator step did not start");
  ::setenv("PATH", path.c_str(), 1);
}

}  // namespace
}  // namespace zelto::platform
