#include "helper/host_pace.hpp"

#include <gtest/gtest.h>

#include <vector>

namespace zelto::helper {
namespace {

using namespace std::chrono_literals;

TEST(HostPace, grows_calmer_and_settles_before_it_looks_for_updates) {
  HostPace pace;
  std::vector<Duration> pauses;
  for (int i = 0; i < 6; ++i) pauses.push_back(pace.next_pause());
  EXPECT_EQ(pauses, (std::vector<Duration>{5s, 10s, 20s, 40s, 60s, 60s}));

  const BootInstant start{1h};
  const auto checks = [&](std::vector<Duration> moments) {
    std::vector<Duration> due;
    for (const Duration moment : moments) {
      if (pace.is_update_check_due(start + moment)) due.push_back(moment);
    }
    return due;
  };
  pace.begin_registration();
  EXPECT_EQ(checks({0s, 119s, 120s, 121s, 1019s, 1020s}), (std::vector<Duration>{120s, 1020s}));
  pace.begin_registration();
  EXPECT_EQ(checks({2000s, 2119s, 2500s}), std::vector<Duration>{2500s});
  EXPECT_EQ(pace.next_pause(), 60s) << "a registration that succeeds changes nothing";
}

}  // namespace
}  // namespace zelto::helper
