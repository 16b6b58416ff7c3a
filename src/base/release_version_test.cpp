#include "base/release_version.hpp"

#include <gtest/gtest.h>

namespace zelto {
namespace {

TEST(ReleaseVersion, is_newer_by_its_numbers) {
  const std::pair<const char*, bool> cases[] = {
      {"2.2.10", true},     {"2.2.9.1", true},  {"2.3-beta", true}, {"3", true},   {"18446744073709551615", true},
      {"2.2.9", false},     {"2.2.9-1", false}, {"2.2", false},     {"", false},   {"18446744073709551616", false},
      {"2.3.0.1.5", false}, {"v2.3.0", false},  {"2..3", false},    {"3.", false}, {"3 ", false},
  };
  for (const auto& [text, is_newer] : cases) EXPECT_EQ(is_newer_version(text), is_newer) << text;
}

}  // namespace
}  // namespace zelto
