#include "media/display_selection.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/error.hpp"
#include "platform/scripted/scripted_seat.hpp"

namespace zelto::media {
namespace {

using platform::DisplayOutput;
using platform::Failure;
using platform::ScriptedSeat;
using testing::ElementsAre;
using testing::IsEmpty;

DisplayInfo display(std::int32_t left, std::int32_t top, std::uint32_t width, std::uint32_t height) {
  return {"some", 0, 0, left, top, width, height};
}

std::shared_ptr<ScriptedSeat> seat_with(platform::Result<std::vector<DisplayOutput>> outputs) {
  auto seat = std::make_shared<ScriptedSeat>();
  seat->with_script([&](auto& script) { script.outputs = std::move(outputs); });
  return seat;
}

const DisplayOutput left_output{.name = "DP-1", .adapter = 0, .output = 0, .left = -1920, .right = 0, .bottom = 1080};
const DisplayOutput right_output{.name = "HDMI-1", .adapter = 0, .output = 1, .right = 1280, .bottom = 1024};

std::string refusal(ScriptedSeat& seat, std::string_view id) {
  try {
    return resolve_display_selection(seat, id).name;
  } catch (const EngineError& error) {
    return error.what();
  }
}

TEST(Displays, AreThoseThatAreOnAndFit) {
  const auto seat = seat_with(std::vector<DisplayOutput>{
      {.name = "off", .is_attached = false, .right = 100, .bottom = 100},
      {.name = "widest", .output = 1, .left = -8192, .bottom = 1},
      {.name = "too wide", .output = 2, .right = 8193, .bottom = 100},
      {.name = "flat", .output = 3, .right = 100},
      {.name = "unbounded", .output = 4, .left = INT32_MIN, .right = INT32_MAX, .bottom = 100},
      {.name = "one too many", .output = 32, .right = 100, .bottom = 100},
  });
  const auto displays = list_displays(seat->displays());
  ASSERT_TRUE(displays);
  EXPECT_THAT(*displays, ElementsAre(DisplayInfo{"widest", 0, 1, -8192, 0, 8192, 1}));
}

TEST(Displays, HaveACommonArea) {
  struct Case {
    const char* name;
    std::vector<DisplayInfo> displays;
    std::optional<platform::Rectangle> area;
  };
  const Case cases[] = {
      {"none", {}, std::nullopt},
      {"side by side", {display(0, 0, 1920, 1080), display(1920, 0, 1280, 1024)}, {{0, 0, 3200, 1080}}},
      {"left of the first", {display(0, 0, 1920, 1080), display(-1920, 40, 1920, 1080)}, {{-1920, 0, 3840, 1120}}},
      {"a single pixel", {display(0, 0, 1, 1)}, std::nullopt},
      {"largest", {display(0, 0, 8192, 2048), display(24576, 0, 8192, 2048)}, {{0, 0, 32768, 2048}}},
      {"one row more", {display(0, 0, 8192, 2049), display(24576, 0, 8192, 2048)}, std::nullopt},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    const auto all = all_displays_bounds(c.displays);
    EXPECT_EQ(all ? std::optional(all->area()) : std::nullopt, c.area);
  }
}

TEST(Displays, AreRecognisedWhenOthersComeAndGo) {
  const auto at = [](std::string name, std::uint32_t output, std::int32_t left) {
    return DisplayInfo{std::move(name), 0, output, left, 0, 100, 100};
  };
  const DisplayInfo wanted = at("HDMI-1", 1, 100);
  struct Case {
    const char* name;
    std::vector<DisplayInfo> displays;
    std::optional<std::size_t> found;
  };
  const Case cases[] = {
      {"as it was", {at("eDP-1", 0, 0), at("HDMI-1", 1, 100)}, 1},
      {"the first went", {at("HDMI-1", 0, 0)}, 0},
      {"one came before it", {at("eDP-1", 0, 0), at("DP-1", 1, 100), at("HDMI-1", 2, 200)}, 2},
      {"itself went", {at("eDP-1", 0, 0)}, std::nullopt},
      {"names do not tell", {at("HDMI-1", 0, 0), at("HDMI-1", 1, 0)}, 1},
      {"names and places do not tell", {at("HDMI-1", 2, 0), at("HDMI-1", 3, 0)}, std::nullopt},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(current_display(c.displays, wanted), c.found ? std::optional(c.displays[*c.found]) : std::nullopt);
  }
}

TEST(DisplaySelection, KnowsTheFormOfAnId) {
  const std::pair<std::string, bool> cases[] = {
      {"dxgi:0:1:HDMI-1", true},
      {"dxgi:+4294967295:0:a:b", true},
      {"dxgi:0:0:" + std::string(128, 'x'), true},
      {"dxgi:0:0:" + std::string(129, 'x'), false},
      {"dxgi:0:0:", false},
      {"dxgi:0:HDMI-1", false},
      {"dxgi:4294967296:0:a", false},
      {"dxgi:-1:0:a", false},
      {"dxgi:+:0:a", false},
      {"dxgi::0:a", false},
      {"dxgi-all", false},
      {"DXGI:0:0:a", false},
      {"", false},
  };
  for (const auto& [id, is_valid] : cases) EXPECT_EQ(is_valid_display_id(id), is_valid) << id;
}

TEST(DisplaySelection, FindsADisplayByIdThenByNameThenAny) {
  const auto seat = seat_with(std::vector{left_output, right_output});
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"dxgi:0:1:HDMI-1", "HDMI-1"}, {"dxgi:3:7:HDMI-1", "HDMI-1"}, {"dxgi:0:1:gone", "DP-1"}, {"", "DP-1"},
      {"dxgi-all", "all"},           {"DXGI-ALL", "DP-1"},
  };
  for (const auto& [id, name] : cases) EXPECT_EQ(refusal(*seat, id), name) << id;
}

TEST(DisplaySelection, SaysWhyThereIsNone) {
  const auto without = seat_with(std::vector<DisplayOutput>{});
  EXPECT_EQ(refusal(*without, "dxgi:0:0:DP-1"), "The selected display is unavailable");
  EXPECT_EQ(refusal(*without, "dxgi-all"), "The displays are unavailable");
  const auto denied = seat_with(tl::unexpected(Failure::access_denied()));
  EXPECT_EQ(refusal(*denied, "dxgi:0:0:DP-1"), "capture target is no longer available");
  EXPECT_EQ(refusal(*denied, "dxgi-all"), "The displays are unavailable");
  const auto failing = seat_with(tl::unexpected(Failure{Failure::Kind::other, 0xA0580009}));
  EXPECT_EQ(refusal(*failing, ""), "capture stopped: Windows desktop capture failed (0xA0580009)");
  EXPECT_EQ(first_display_id(*failing), std::nullopt);
  EXPECT_EQ(resolve_display_target(*failing, ""), std::nullopt);
}

TEST(DisplaySelection, OffersAChoiceOnlyWhereThereIsOne) {
  const auto two = seat_with(std::vector{left_output, right_output});
  EXPECT_EQ(first_display_id(*two), "dxgi:0:0:DP-1");
  EXPECT_THAT(display_choice_ids(*two, "dxgi:0:0:DP-1", true),
              ElementsAre("dxgi:0:0:DP-1", "dxgi:0:1:HDMI-1", "dxgi-all"));
  EXPECT_THAT(display_choice_ids(*two, "dxgi:0:0:DP-1", false), ElementsAre("dxgi:0:0:DP-1", "dxgi:0:1:HDMI-1"));
  EXPECT_THAT(display_choice_ids(*two, "dxgi-all", true), IsEmpty());
  const auto one = seat_with(std::vector{left_output});
  EXPECT_THAT(display_choice_ids(*one, "dxgi:0:0:DP-1", true), IsEmpty());
}

}  // namespace
}  // namespace zelto::media
