/*
 * Checks when the shared store is replaced, with made-up times instead of waiting.
 */
#include "net/tls_roots.hpp"

#include <gtest/gtest.h>

namespace zelto::net {
namespace {

TEST(TrustedRoots, are_read_again_after_an_hour) {
  const BootInstant start = BootClock::now();
  const auto roots = trusted_roots(start);
  EXPECT_EQ(trusted_roots(start + std::chrono::minutes(59)), roots);
  const auto later = trusted_roots(start + std::chrono::minutes(61));
  EXPECT_NE(later, roots);
  // 58 minutes after the second load: age counts from there, not from the start.
  EXPECT_EQ(trusted_roots(start + std::chrono::minutes(119)), later);
}

}  // namespace
}  // namespace zelto::net
