/*
 * Feeds wire events to the injector and compares what reaches the system, first on a scripted seat
 * and then on a virtual X server. In the fixture, inject returns the seat's log for one event,
 * followed by the error text if there was one. Tests change the script, the permit or the stop
 * flag between events, so the order of steps matters: later expectations build on the buttons,
 * desktop and pointer state that earlier events left behind. The last two tests ask a watching
 * window what arrived instead of reading a log.
 */
#include "host/input/os_input_injector.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/error.hpp"
#include "media/display_selection.hpp"
#include "platform/linux/x11_seat.hpp"
#include "platform/scripted/scripted_seat.hpp"
#include "platform/scripted/virtual_server.hpp"
#include "platform/scripted/watcher_window.hpp"
#include "support/no_threads.hpp"

namespace zelto::host {
namespace {

namespace input = wire::input;
using platform::DisplayOutput;
using platform::Failure;
using platform::Rectangle;
using platform::ScriptedSeat;
using testing::ElementsAre;
using testing::IsEmpty;

using Script = ScriptedSeat::Script;

// This display lies at negative x, so positions on the desktop and offsets from its left edge
// differ by 1920. Right edges are exclusive: this one ends at 0, where the next begins.
const DisplayOutput left_output{.name = "left", .output = 0, .left = -1920, .right = 0, .bottom = 1080};
const DisplayOutput right_output{.name = "right", .output = 1, .right = 1920, .bottom = 1080};

// A pointer event names a display by its position in this list: 0 is left, 1 is right and 2 covers
// both.
const std::vector<std::string> all_three = {"dxgi:0:0:left", "dxgi:0:1:right", "dxgi-all"};

class InputInjectorTest : public testing::Test {
protected:
  void SetUp() override {
    // The displays have to be there before the injector is built, because building already checks
    // the selected ones.
    script([](Script& s) {
      s.outputs = std::vector{left_output, right_output};
      s.bounds = Rectangle{-1920, 0, 3840, 1080};
    });
    // The permit is asked through this, so a test can flip is_permitted later without building a
    // new injector.
    injector = build_os_input_injector(seat, all_three, {stopping, [this] { return is_permitted; }});
  }

  void script(const std::function<void(Script&)>& change) { seat->with_script(change); }

  /// What the system was sent for an event, or why it was not.
  std::vector<std::string> inject(const wire::Input& event) {
    const InputResult result = injector->inject(event);
    std::vector<std::string> log = seat->take_log();
    // The error goes behind what was attempted: a refused action shows both, an event turned away
    // earlier shows the error alone.
    if (!result) log.push_back(os_input_error_text(result.error()));
    return log;
  }

  std::string build_failure(const std::string& display) {
    try {
      build_os_input_injector(seat, {display}, {stopping, [] { return true; }});
    } catch (const EngineError& error) {
      return error.what();
    }
    return "built";
  }

  const std::shared_ptr<ScriptedSeat> seat = std::make_shared<ScriptedSeat>();
  const std::shared_ptr<std::atomic<bool>> stopping = std::make_shared<std::atomic<bool>>(false);
  bool is_permitted = true;
  // Declared last and so destroyed first, while the is_permitted that its callback reads still
  // exists.
  std::unique_ptr<OsInputInjector> injector;
};

constexpr const char* unsupported = "input event is unsupported";

TEST_F(InputInjectorTest, SendsWhatTheViewerDid) {
  // An empty list means that the event was accepted and nothing had to be sent. Wheel events give
  // the horizontal value first, but the vertical one is sent first; 119 becomes 119 * 120 = 14280,
  // while -240 goes out unchanged. Text is sent character by character, but 2049 bytes or invalid
  // UTF-8 are refused before anything is typed.
  const std::pair<wire::Input, std::vector<std::string>> cases[] = {
      {input::Key{4, true}, {"scan 30 down"}},
      {input::Key{4, false}, {"scan 30 up"}},
      {input::Key{29, false}, {"scan 44 up"}},
      {input::Key{39, false}, {"scan 11 up"}},
      {input::Key{49, false}, {"scan 43 up"}},
      {input::Key{50, false}, {"scan 43 up"}},
      {input::Key{56, false}, {"scan 53 up"}},
      {input::Key{69, false}, {"scan 88 up"}},
      {input::Key{70, false}, {"extended 55 up"}},
      {input::Key{72, false}, {"virtual 19 up"}},
      {input::Key{82, false}, {"extended 72 up"}},
      {input::Key{99, false}, {"scan 83 up"}},
      {input::Key{101, false}, {"extended 93 up"}},
      {input::Key{102, false}, {unsupported}},
      {input::Key{104, false}, {"scan 124 up"}},
      {input::Key{128, false}, {"scan 175 up"}},
      {input::Key{129, false}, {"scan 174 up"}},
      {input::Key{231, false}, {"extended 92 up"}},
      {input::Key{232, false}, {unsupported}},
      {input::Key{3, false}, {unsupported}},
      {input::Button{3, false}, {"button 2 up"}},
      {input::Button{6, false}, {unsupported}},
      {input::ButtonClick{1, false, 2}, {"button 0 up"}},
      {input::ButtonClick{1, false, 4}, {unsupported}},
      {input::Wheel{1, -240}, {"wheel vertical -240", "wheel horizontal 120"}},
      {input::Wheel{0, 119}, {"wheel vertical 14280"}},
      {input::Wheel{0, 0}, {}},
      {input::Text{SecretText("aя")}, {"type a", "type я"}},
      {input::Text{SecretText(std::string(2049, 'a'))}, {unsupported}},
      {input::Text{SecretText("\xff")}, {unsupported}},
      {input::ReleaseAll{}, {}},
  };
  for (const auto& [event, expected] : cases) EXPECT_EQ(inject(event), expected);
  // Key 104 was accepted above. Once the seat lacks this virtual key, its press is unsupported, so
  // the answer depends on the present keyboard too.
  script([](Script& s) { s.missing_virtual_key = 0x7C; });
  EXPECT_THAT(inject(input::Key{104, true}), ElementsAre(unsupported));
}

// Positions run from 0 to 65535 across the chosen display and are sent on the same scale across
// the whole desktop. The right display begins 1920 pixels into a desktop 3840 wide, so its left
// edge is 1920 * 65535 / 3839 = 32776.
TEST_F(InputInjectorTest, PointsIntoTheDisplayThatIsMeant) {
  EXPECT_THAT(inject(input::Pointer{0, 0, 0}), ElementsAre("move 0,0"));
  EXPECT_THAT(inject(input::Pointer{1, 65535, 65535}), ElementsAre("move 65535,65535"));
  EXPECT_THAT(inject(input::Pointer{1, 0, 0}), ElementsAre("move 32776,0"));
  EXPECT_THAT(inject(input::Pointer{2, 0, 65535}), ElementsAre("move 0,65535")) << "all displays";
  EXPECT_THAT(inject(input::Pointer{3, 0, 0}), ElementsAre(unsupported));

  // Goes down while both displays exist, so that the release below has something to let go.
  inject(input::Button{1, true});
  // With the right display gone, pointing at it fails, and new clicks fail too until a pointer
  // event succeeds. The release still passes, or the button would stay down.
  script([](Script& s) { s.outputs->pop_back(); });
  constexpr const char* changed = "OS input failed: Input display changed; reconnect to select displays again";
  EXPECT_THAT(inject(input::Pointer{1, 0, 0}), ElementsAre(changed));
  EXPECT_THAT(inject(input::Button{1, false}), ElementsAre("button 0 up"));
  EXPECT_THAT(inject(input::ButtonClick{1, true, 1}), ElementsAre(changed)) << "the pointer is somewhere else";
  // The last pixel of the left display is 1919 from the desktop's edge: 1919 * 65535 / 3839 =
  // 32758.96, cut to 32758. This success lets the next click through.
  EXPECT_THAT(inject(input::Pointer{2, 65535, 0}), ElementsAre("move 32758,0")) << "the display that is left";
  EXPECT_THAT(inject(input::ButtonClick{1, true, 1}), ElementsAre("button 0 down"));
  // The desktop now starts at x = 0, while the left display still spans -1920 to 0.
  script([](Script& s) { s.bounds = Rectangle{0, 0, 1920, 1080}; });
  EXPECT_THAT(inject(input::Pointer{0, 0, 0}),
              ElementsAre("OS input failed: Selected display is outside the current virtual desktop"));
  // A width of 1 would make the divisor of the scaling, width - 1, zero.
  script([](Script& s) { s.bounds = Rectangle{0, 0, 1, 1080}; });
  EXPECT_THAT(inject(input::Pointer{0, 0, 0}),
              ElementsAre("OS input failed: Virtual desktop dimensions are unavailable"));
  script([](Script& s) { s.outputs = tl::unexpected(Failure::access_lost()); });
  EXPECT_THAT(inject(input::Pointer{0, 0, 0}), ElementsAre("OS input failed: capture target is no longer available"));
}

// The counts in the error are events taken out of events submitted. For "ab" the first refusal
// ends the text: b is not tried, yet the total stays 2.
TEST_F(InputInjectorTest, TellsWhatTheSystemRefused) {
  const std::string refusal = "OS input failed: Windows submitted 0/1 events; host security may require local approval";
  script([](Script& s) { s.takes_input = false; });
  EXPECT_THAT(inject(input::Button{1, false}), ElementsAre("refused button 0 up", refusal));
  EXPECT_THAT(inject(input::Key{5, true}), ElementsAre("refused scan 48 down", refusal));
  EXPECT_THAT(inject(input::Wheel{1, 1}), ElementsAre("refused wheel vertical 120", refusal));
  EXPECT_THAT(inject(input::Text{SecretText("ab")}),
              ElementsAre("refused type a",
                          "OS input failed: Windows submitted 0/2 events; host security may require local approval"));
}

// Releases have to pass in both states, or a key pressed earlier would stay down once the permit
// is withdrawn.
TEST_F(InputInjectorTest, TakesOnlyReleasesWithoutPermitOrWhileStopping) {
  const std::pair<wire::Input, std::vector<std::string>> releases[] = {
      {input::Key{4, false}, {"scan 30 up"}},
      {input::Button{1, false}, {"button 0 up"}},
      {input::ButtonClick{1, false, 1}, {"button 0 up"}},
      {input::ReleaseAll{}, {}},
  };
  const wire::Input others[] = {input::Key{4, true}, input::Button{1, true}, input::Pointer{0, 0, 0},
                                input::Wheel{0, 1}, input::Text{SecretText("a")}};
  is_permitted = false;
  for (const auto& [event, expected] : releases) EXPECT_EQ(inject(event), expected);
  for (const wire::Input& event : others) EXPECT_THAT(inject(event), ElementsAre("OS input permission is required"));
  // With the permit back, only the stop flag can cause the refusals below.
  is_permitted = true;
  *stopping = true;
  for (const auto& [event, expected] : releases) EXPECT_EQ(inject(event), expected);
  for (const wire::Input& event : others)
    EXPECT_THAT(inject(event), ElementsAre("OS input failed: Input session stopped"));
}

// The move to the other desktop comes before the key and happens once: the release finds the
// injector already there.
TEST_F(InputInjectorTest, FollowsTheInputDesktop) {
  script([](Script& s) { s.input_desktop = "Winlogon"; });
  EXPECT_THAT(inject(input::Key{4, true}), ElementsAre("move to Winlogon", "scan 30 down"));
  EXPECT_THAT(inject(input::Key{4, false}), ElementsAre("scan 30 up"));
}

TEST_F(InputInjectorTest, IsBuiltForDisplaysThatCanBePointedAt) {
  EXPECT_EQ(build_failure("dxgi:0:1:right"), "built");
  // The right display is now one pixel wide, which leaves no distance to spread positions over.
  script([](Script& s) { s.outputs->at(1).right = 1; });
  EXPECT_EQ(build_failure("dxgi:0:1:right"), unsupported);
  script([](Script& s) { s.outputs = std::vector<DisplayOutput>{}; });
  EXPECT_EQ(build_failure("dxgi:0:1:right"), "The selected display is unavailable");
}

TEST(InputInjector, WorksOnARealDesktop) {
  platform::VirtualServer server({1000, 500});
  // Side by side the monitors fill the server's 1000 pixels: the last pixel of the right one is
  // 400 + 600 - 1 = 999.
  server.set_monitors({{"left", {0, 0, 400, 300}}, {"right", {400, 0, 600, 500}}});
  platform::WatcherWindow window(server.display());
  const auto seat = platform::x11_seat(server.display());
  const auto stopping = std::make_shared<std::atomic<bool>>(false);
  auto injector = build_os_input_injector(seat, all_three, {stopping, [] { return true; }});
  const std::vector<wire::Input> events = {
      input::Pointer{1, 0, 0},         input::ButtonClick{1, true, 1}, input::Pointer{1, 65535, 65535},
      input::ButtonClick{1, false, 1}, input::Pointer{0, 65535, 0},    input::Wheel{0, -1},
      input::Text{SecretText("Aж")},   input::Key{224, true},          input::Button{3, true},
  };
  for (const wire::Input& event : events) EXPECT_TRUE(injector->inject(event));
  // Nine events arrive as fifteen: a wheel step is a press and release of button 5, the capital A
  // is wrapped in Shift, and each typed character is pressed and released.
  EXPECT_THAT(window.wait_for_events(15),
              ElementsAre("pointer 400,0", "button 1 at 400,0", "pointer 999,499", "button release 1 at 999,499",
                          "pointer 399,0", "button 5 at 399,0", "button release 5 at 399,0", "key Shift_L", "key A",
                          "key release A", "key release Shift_L", "key Cyrillic_zhe", "key release Cyrillic_zhe",
                          "key Control_L", "button 3 at 399,0"));
  // Control and button 3 were pressed and never released. Destroying the injector has to let go of
  // both.
  EXPECT_EQ(window.held_down().size(), 2u);
  injector = nullptr;
  EXPECT_THAT(window.held_down(), IsEmpty());
}

TEST(InputInjector, PressesAlsoWithoutAThreadToRepeatTheKey) {
  const platform::VirtualServer server;
  const platform::WatcherWindow window(server.display());
  const auto stopping = std::make_shared<std::atomic<bool>>(false);
  const auto injector =
      build_os_input_injector(platform::x11_seat(server.display()), all_three, {stopping, [] { return true; }});
  EXPECT_TRUE(injector->inject(input::Key{224, true}));
  // Control went down while threads could still start. From here on none can, so key 4 must go
  // down and up without one.
  const test::NoThreads none;
  EXPECT_TRUE(injector->inject(input::Key{4, true}));
  EXPECT_EQ(window.held_down().size(), 2u);
  EXPECT_TRUE(injector->inject(input::Key{4, false}));
  EXPECT_EQ(window.held_down().size(), 1u);
}

}  // namespace
}  // namespace zelto::host
