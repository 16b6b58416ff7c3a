#include "platform/mac_address.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zelto::platform {
namespace {

TEST(MacAddress, ReadsTwelveDigitsWithAnySeparators) {
  const MacAddress address{0xAA, 0xBB, 0xCC, 0x0D, 0xEE, 0xFF};
  const std::pair<std::string_view, std::optional<MacAddress>> cases[] = {
      {"AA-BB-CC-0D-EE-FF", address}, {"aabb.cc0d.eeff", address}, {"aabbcc0deeff", address},
      {"aa:bb:cc:0d:ee:ff ", {}},     {"aabbcc0deef", {}},         {"aabbcc0deeff0", {}},
      {"00:00:00:00:00:00", {}},      {"ff:ff:ff:ff:ff:ff", {}},   {"", {}},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(parse_mac_address(text), expected) << text;
}

TEST(MacAddress, AdvertisesTheFirstFourRealAdapters) {
  const std::vector<MacAddress> adapters = {
      {0, 0, 0, 0, 0, 0},       {0x02, 0, 0x4C, 0x4F, 0x4F, 0x50},
      {0x01, 0, 0x5E, 0, 0, 1}, {0, 1, 2, 3, 4, 0xa0},
      {0x01, 0, 0x5E, 0, 0, 1}, {0, 0, 0, 0, 0, 3},
      {0, 0, 0, 0, 0, 4},       {0, 0, 0, 0, 0, 5},
  };
  EXPECT_THAT(wakeable_addresses(adapters),
              testing::ElementsAre("01005e000001", "0001020304a0", "000000000003", "000000000004"));
}

}  // namespace
}  // namespace zelto::platform
