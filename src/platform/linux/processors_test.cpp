#include "platform/processors.hpp"

#include <gtest/gtest.h>
#include <sched.h>

#include <thread>

namespace zelto::platform {
namespace {

TEST(Processors, CountThoseThatTheThreadMayUse) {
  std::thread([] {
    cpu_set_t allowed;
    ASSERT_EQ(sched_getaffinity(0, sizeof(allowed), &allowed), 0);
    EXPECT_EQ(available_processors(), static_cast<std::size_t>(CPU_COUNT(&allowed)));
    const int here = sched_getcpu();
    CPU_ZERO(&allowed);
    CPU_SET(here, &allowed);
    ASSERT_EQ(sched_setaffinity(0, sizeof(allowed), &allowed), 0);
    EXPECT_EQ(available_processors(), 1u);
  }).join();
}

}  // namespace
}  // namespace zelto::platform
