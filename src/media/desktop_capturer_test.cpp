#include "media/desktop_capturer.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>

#include "platform/scripted/scripted_seat.hpp"

namespace zelto::media {
namespace {

using platform::DisplayOutput;
using platform::Failure;
using platform::ScriptedSeat;
using std::chrono::milliseconds;
using testing::Contains;
using testing::ElementsAre;
using testing::Not;

using Picture = ScriptedSeat::Picture;
using Script = ScriptedSeat::Script;

constexpr milliseconds wait{100};

/// Two displays of 1x2 pixels, one beside the other.
class DesktopCapturerTest : public testing::Test {
protected:
  void SetUp() override {
    seat->with_script([](Script& script) {
      script.outputs = std::vector<DisplayOutput>{{.name = "one", .output = 0, .right = 1, .bottom = 2},
                                                  {.name = "two", .output = 1, .left = 1, .right = 2, .bottom = 2}};
      script.region = Bytes{9, 9, 9, 0, 9, 9, 9, 0};
    });
  }

  void script(const std::function<void(Script&)>& change) { seat->with_script(change); }

  tl::expected<DesktopCapturer, CaptureError> open(const DisplayInfo& target) {
    return open_desktop_capturer(seat, target);
  }

  /// The pixels of the next picture, or the sentence of the failure, or "nothing new".
  static std::string next(DesktopCapturer& capturer) {
    const auto frame = capturer.capture_desktop_frame(wait);
    if (!frame) return capture_error_text(frame.error());
    if (!*frame) return "nothing new";
    std::string text = fmt::format("{}x{}:", (*frame)->width, (*frame)->height);
    for (std::size_t i = 0; i < (*frame)->pixels.size(); i += 4) {
      text += fmt::format(" {}", (*frame)->pixels[i]);
      EXPECT_EQ((*frame)->pixels[i + 3], 255);
    }
    return text;
  }

  static Picture shows(std::uint8_t first, std::uint8_t second) {
    return {.memory = {first, 0, 0, 7, second, 0, 0, 7}, .width = 2, .height = 1};
  }

  const std::shared_ptr<ScriptedSeat> seat = std::make_shared<ScriptedSeat>();
  const DisplayInfo one{"one", 0, 0, 0, 0, 1, 2};
  const DisplayInfo both{"all", DisplayInfo::all_adapters, 0, 0, 0, 2, 2};
};

TEST_F(DesktopCapturerTest, StreamsADisplayAndWaitsLongerOnceItShowedSomething) {
  auto capturer = open(one).value();
  script([](Script& s) { s.pictures = {shows(5, 6), shows(0, 0)}; });
  EXPECT_EQ(next(capturer), "2x1: 5 6");
  EXPECT_EQ(next(capturer), "2x1: 0 0") << "black is believed now";
  EXPECT_EQ(next(capturer), "nothing new");
  EXPECT_TRUE(capturer.capture_desktop_frame(Duration(0)));
  EXPECT_THAT(seat->take_log(), ElementsAre("open stream of one", "next picture within 25 ms", "release picture",
                                            "next picture within 50 ms", "release picture", "next picture within 50 ms",
                                            "next picture within 1 ms"));
}

TEST_F(DesktopCapturerTest, CopiesADesktopThatStandsStill) {
  auto capturer = open(one).value();
  EXPECT_EQ(next(capturer), "1x2: 9 9");
  EXPECT_EQ(next(capturer), "nothing new");
}

TEST_F(DesktopCapturerTest, CopiesWhatAStreamShowsBlack) {
  auto capturer = open(one).value();
  script([](Script& s) { s.pictures = {shows(0, 0), shows(0, 0), shows(0, 4), shows(0, 0)}; });
  EXPECT_EQ(next(capturer), "1x2: 9 9");
  EXPECT_EQ(next(capturer), "1x2: 9 9");
  EXPECT_EQ(next(capturer), "2x1: 0 4");
  EXPECT_EQ(next(capturer), "2x1: 0 0");
}

TEST_F(DesktopCapturerTest, BelievesBlackWhereContentIsProtectedOrNothingCanBeCopied) {
  auto capturer = open(one).value();
  Picture hidden = shows(0, 0);
  hidden.hides_protected = true;
  script([&](Script& s) { s.pictures = {hidden}; });
  EXPECT_EQ(next(capturer), "2x1: 0 0");
  script([&](Script& s) {
    s.pictures = {shows(0, 0)};
    s.region_failure = Failure::access_denied();
  });
  EXPECT_EQ(next(capturer), "2x1: 0 0");
}

TEST_F(DesktopCapturerTest, TurnsPicturesOfTurnedDisplays) {
  const std::pair<unsigned, std::string_view> cases[] = {
      {0, "3x2: 1 2 3 4 5 6"}, {1, "3x2: 1 2 3 4 5 6"}, {2, "2x3: 4 1 5 2 6 3"},
      {3, "3x2: 6 5 4 3 2 1"}, {4, "2x3: 3 6 2 5 1 4"}, {5, "capture stopped: Unsupported display rotation"},
  };
  for (const auto& [rotation, expected] : cases) {
    auto capturer = open(one).value();
    Picture picture{.width = 3, .height = 2, .pitch = 16, .rotation = rotation};  // rows with four spare bytes
    for (const std::uint8_t value : {1, 2, 3, 99, 4, 5, 6, 99}) append(picture.memory, Bytes{value, 0, 0, 0});
    script([&](Script& s) { s.pictures = {picture}; });
    EXPECT_EQ(next(capturer), expected) << rotation;
  }
}

TEST_F(DesktopCapturerTest, SaysWhatIsWrongWithAStream) {
  Picture other_pixels = shows(1, 1);
  other_pixels.is_bgra = false;
  Picture narrow_rows = shows(1, 1);
  narrow_rows.pitch = 7;
  Picture too_large = shows(1, 1);
  too_large.width = 8193;
  const std::pair<platform::Result<Picture>, std::string_view> cases[] = {
      {tl::unexpected(Failure::access_lost()), "capture target is no longer available"},
      {tl::unexpected(Failure::access_denied()), "capture target is no longer available"},
      {tl::unexpected(Failure::system_call(5)), "capture stopped: Windows desktop capture failed (0x80070005)"},
      {tl::unexpected(Failure{Failure::Kind::other, 0xA0580008}),
       "capture stopped: Windows desktop capture failed (0xA0580008)"},
      {Picture{.width = 2, .height = 1}, "capture stopped: Windows returned no desktop resource"},
      {other_pixels, "capture stopped: Unsupported desktop texture layout"},
      {too_large, "capture stopped: Unsupported desktop texture layout"},
      {narrow_rows, "capture stopped: Invalid mapped desktop layout"},
      {Picture{.memory = Bytes(7), .width = 2, .height = 1}, "capture stopped: Invalid mapped desktop layout"},
  };
  for (const auto& [picture, expected] : cases) {
    auto capturer = open(one).value();
    script([&picture = picture](Script& s) { s.pictures = {picture}; });
    EXPECT_EQ(next(capturer), expected);
  }
}

TEST_F(DesktopCapturerTest, CopiesADisplayThatGivesNoStream) {
  script([](Script& s) { s.stream_failure = Failure::system_call(95); });
  auto capturer = open(one).value();
  EXPECT_EQ(next(capturer), "1x2: 9 9");
  EXPECT_EQ(next(capturer), "nothing new");
  script([](Script& s) { s.region = Bytes{8, 0, 0, 0, 9, 0, 0, 0}; });
  EXPECT_EQ(next(capturer), "1x2: 8 9");
  script([](Script& s) { s.outputs->at(0).right = 3; });
  EXPECT_EQ(next(capturer), "capture target is no longer available");
  script([](Script& s) {
    s.outputs->at(0).right = 1;
    s.input_desktop = "Winlogon";
  });
  EXPECT_EQ(next(capturer), "capture target is no longer available");
  EXPECT_THAT(seat->take_log(), Contains("wait 100 ms").Times(5));
}

TEST_F(DesktopCapturerTest, KeepsADisplayWhenAnotherOneGoes) {
  script([](Script& s) { s.stream_failure = Failure::system_call(95); });
  auto capturer = open({"two", 0, 1, 1, 0, 1, 2}).value();
  EXPECT_EQ(next(capturer), "1x2: 9 9");
  script([](Script& s) {
    s.outputs->erase(s.outputs->begin());
    s.outputs->front().output = 0;
    s.region = Bytes{8, 0, 0, 0, 9, 0, 0, 0};
  });
  EXPECT_EQ(next(capturer), "1x2: 8 9");
  script([](Script& s) { s.outputs->clear(); });
  EXPECT_EQ(next(capturer), "capture target is no longer available") << "it may come back";
}

TEST_F(DesktopCapturerTest, CopiesAllDisplaysWhileTheyStayAsTheyAre) {
  script([](Script& s) { s.region = Bytes{1, 0, 0, 0, 2, 0, 0, 0, 3, 0, 0, 0, 4, 0, 0, 0}; });
  auto capturer = open(both).value();
  EXPECT_EQ(next(capturer), "2x2: 1 2 3 4");
  EXPECT_THAT(seat->take_log(), testing::AllOf(Contains("wait 50 ms"), Contains("open region 0,0 2x2")));
  script([](Script& s) { s.during_grab = [](Script& during) { during.input_desktop = "Winlogon"; }; });
  EXPECT_EQ(next(capturer), "screen recording permission is required") << "the desktop changed under the copy";
  script([](Script& s) { s.outputs->pop_back(); });
  EXPECT_EQ(next(capturer), "capture target is no longer available");
}

TEST_F(DesktopCapturerTest, ReducesAreasThatAreTooWide) {
  constexpr std::uint32_t width = 8194;
  script([](Script& s) {
    s.outputs = std::vector<DisplayOutput>{{.name = "one", .output = 0, .right = 8192, .bottom = 3},
                                           {.name = "two", .output = 1, .left = 8192, .right = width, .bottom = 3}};
    Bytes region;
    for (std::uint32_t y = 0; y < 3; ++y) {
      for (std::uint32_t x = 0; x < width; ++x)
        append(region, Bytes{static_cast<std::uint8_t>(10 * y + x % 2), 0, 0, 0});
    }
    s.region = region;
  });
  auto capturer = open({"all", DisplayInfo::all_adapters, 0, 0, 0, width, 3}).value();
  const auto frame = capturer.capture_desktop_frame(wait).value().value();
  EXPECT_EQ(std::tuple(frame.width, frame.height), std::tuple(4097u, 2u));
  EXPECT_EQ(frame.pixels[0], 5) << "the average of 0, 1, 10 and 11";
  EXPECT_EQ(frame.pixels[std::size_t{4} * 4097], 20) << "the last row has no neighbour";
}

TEST_F(DesktopCapturerTest, OpensOnlyWhatIsThere) {
  using Kind = CaptureError::Kind;
  struct Case {
    const char* name;
    std::function<void(Script&)> change;
    DisplayInfo target;
    Kind expected;
  };
  const Case cases[] = {
      {"its place is empty", [](Script& s) { s.outputs->erase(s.outputs->begin()); }, one, Kind::failed},
      {"switched off", [](Script& s) { s.outputs->at(0).is_attached = false; }, one, Kind::target_unavailable},
      {"another one", [](Script& s) { s.outputs->at(0).name = "new"; }, one, Kind::target_unavailable},
      {"denied",
       [](Script& s) {
         s.stream_failure = Failure::access_denied();
         s.is_interactive = false;
       },
       one, Kind::target_unavailable},
      {"impossible",
       [](Script& s) {
         s.stream_failure = Failure::system_call(95);
         s.is_interactive = false;
       },
       one, Kind::failed},
      {"all, rearranged",
       [](Script& s) {
         s.outputs->at(1).left = 2;
         s.outputs->at(1).right = 3;
       },
       both, Kind::target_unavailable},
      {"all, on another desktop", [](Script& s) { s.input_desktop = "Winlogon"; }, both, Kind::permission_required},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    seat->with_script([](Script& s) { s = Script{}; });
    SetUp();
    script(c.change);
    const auto opened = open(c.target);
    ASSERT_FALSE(opened);
    EXPECT_EQ(opened.error().kind, c.expected);
  }
}

}  // namespace
}  // namespace zelto::media
