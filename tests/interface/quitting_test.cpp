#include <fmt/format.h>
#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>

#include "support/local_services.hpp"
#include "support/test_home.hpp"

namespace zelto::test {
namespace {

class Quitting : public TestHome {
  const LocalServices services_;
};

TEST_F(Quitting, is_possible_at_every_moment) {
  // Nobody has to free an engine before the process ends.
  const std::string host =
      fmt::format("exec env TSAN_OPTIONS=\"$TSAN_OPTIONS:report_thread_leaks=0\" '{}'", ZELTO_QUITTING_HOST);
  for (const char* openssl : {"", "openssl"}) {
    for (const char* owner : {"", "global"}) {
      for (const char* thread : {"", "thread"}) {
        for (const int milliseconds : {0, 3, 20, 50, 90}) {
          const std::string command = fmt::format("{} {} {} {} {}", host, milliseconds, openssl, owner, thread);
          const auto start = std::chrono::steady_clock::now();
          EXPECT_EQ(std::system(command.c_str()), 0) << command;
          EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(15)) << command;
        }
      }
    }
  }
}

TEST_F(Quitting, is_possible_in_a_forked_process) {
  // The other process has none of the first one's threads, so they and what they hold look lost there.
  const std::string command = fmt::format(
      "exec env ASAN_OPTIONS=\"$ASAN_OPTIONS:detect_leaks=0\" TSAN_OPTIONS=\"$TSAN_OPTIONS:report_thread_leaks=0\" "
      "'{}' 50 fork",
      ZELTO_QUITTING_HOST);
  EXPECT_EQ(std::system(command.c_str()), 0);
}

}  // namespace
}  // namespace zelto::test
