#include "peer/session/description_lines.hpp"

#include <gmock/gmock.h>

namespace zelto::peer {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(DescriptionLines, stand_behind_the_description) {
  const OfferLines offer{.capabilities = {"clip2", "vrate"}, .early_picture = true};
  EXPECT_EQ(with_lines("v=0\r\ns=-\r\n \n", offer),
            "v=0\r\ns=-\r\na=x-zelto-recording:1\r\na=x-zelto-input-result:1\r\na=x-zelto-displays:1\r\n"
            "a=x-zelto-actions:1\r\na=x-zelto-features:clip2,vrate\r\na=x-zelto-fastpic:1\r\n");
  const AnswerLines answer{.displays = 3,
                           .display = 1,
                           .has_all_displays = true,
                           .host_actions = {"quality", "lock"},
                           .macs = {"0123456789ab"},
                           .signin_id = 123'456'789,
                           .capabilities = {"uhd"},
                           .early_picture = true};
  EXPECT_EQ(with_lines("v=0", answer),
            "v=0\r\na=x-zelto-display-count:3:1\r\na=x-zelto-display-all:1\r\na=x-zelto-host-actions:quality,lock\r\n"
            "a=x-zelto-macs:0123456789ab\r\na=x-zelto-signin-id:123456789\r\na=x-zelto-features:uhd\r\n"
            "a=x-zelto-fastpic:1\r\n");
  EXPECT_EQ(with_lines("v=0", AnswerLines{.displays = 1}), "v=0\r\n") << "one display is no choice";
}

std::vector<std::string> capabilities_in(const std::string& value) {
  return read_offer_lines("v=0\na=x-zelto-features:" + value + "\n").capabilities;
}

TEST(DescriptionLines, skip_capabilities_that_are_none) {
  EXPECT_THAT(capabilities_in("clip2,,a b,x-1"), ElementsAre("clip2", "x-1"));
  EXPECT_THAT(capabilities_in("abcdefghijklmnopq,abcdefghijklmnop"), ElementsAre("abcdefghijklmnop"));
  EXPECT_THAT(capabilities_in(" clip2"), IsEmpty());
  std::string many = "x";
  for (int i = 0; i < 70; ++i) many += ",x";
  EXPECT_EQ(capabilities_in(many).size(), 64u);
}

TEST(DescriptionLines, tell_displays_only_when_they_make_sense) {
  struct Case {
    std::string value;
    int count, index;
  };
  const Case cases[] = {{"3:1", 3, 1},  {"+3:+1", 3, 1}, {"16:15", 16, 15}, {"1:0", 0, 0},
                        {"17:0", 0, 0}, {"3:3", 0, 0},   {"3:x", 0, 0},     {"3", 0, 0}};
  for (const auto& [value, count, index] : cases) {
    const std::string text = "a=x-zelto-display-count:" + value + "\r\na=x-zelto-display-all:1\r\n";
    const AnswerLines lines = read_answer_lines(text);
    EXPECT_EQ(lines.displays, count) << value;
    EXPECT_EQ(lines.display, index) << value;
    EXPECT_EQ(lines.has_all_displays, count >= 3) << value;
  }
  EXPECT_FALSE(read_answer_lines("a=x-zelto-display-count:2:0\na=x-zelto-display-all:1").has_all_displays);
}

TEST(DescriptionLines, keep_only_what_can_be_used) {
  const AnswerLines lines = read_answer_lines(
      "a=x-zelto-macs:0123456789AB,01-23-45-67-89-ab,0123456789ab\r\na=x-zelto-signin-id: 123456789 \r\n"
      "a=x-zelto-host-actions: lock ,format-disk,sas\r\na=x-zelto-fastpic:12\r\n");
  EXPECT_THAT(lines.macs, ElementsAre("0123456789AB", "0123456789ab"));
  EXPECT_EQ(lines.signin_id, 123'456'789u);
  EXPECT_THAT(lines.host_actions, ElementsAre("lock", "sas"));
  EXPECT_FALSE(lines.early_picture);
  for (const char* id : {"099999999", "1000000000", "x"}) {
    EXPECT_FALSE(read_answer_lines(std::string("a=x-zelto-signin-id:") + id).signin_id) << id;
  }
}

}  // namespace
}  // namespace zelto::peer
