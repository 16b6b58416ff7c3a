#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>
#include <xcb/composite.h>
#include <xcb/shape.h>

#include <array>
#include <cstring>
#include <fstream>
#include <functional>
#include <random>

#include "platform/linux/x11_seat.hpp"
#include "platform/scripted/persons_hands.hpp"
#include "platform/scripted/virtual_server.hpp"
#include "platform/scripted/watcher_window.hpp"

namespace zelto::platform {
namespace {

using std::chrono::milliseconds;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr std::uint8_t code_of_a = 38;
constexpr std::uint8_t code_of_control = 37;
constexpr std::uint8_t code_of_shift = 50;
constexpr std::uint8_t code_of_super = 133;
constexpr KeyPlace key_b{.scan = 48};
constexpr KeyPlace left_control{.scan = 29};

class X11ProtectionsTest : public testing::Test {
protected:
  std::unique_ptr<Protection> block() const { return seat->protections().block_input().value(); }

  const VirtualServer server;
  WatcherWindow window{server.display()};
  const PersonsHands person{server.display()};
  const std::shared_ptr<Seat> seat = x11_seat(server.display());
  const std::unique_ptr<InputSink> viewer = seat->open_input();
};

TEST_F(X11ProtectionsTest, TheBlockKeepsThePersonOutAndLetsTheViewerWork) {
  const auto both_type = [&](std::size_t events) {
    window.forget();
    for (const bool down : {true, false}) {
      person.key(code_of_a, down);
      person.button(1, down);
      viewer->send_key(key_b, down);
    }
    return window.wait_for_events(events);
  };
  EXPECT_EQ(both_type(6).size(), 6u);
  auto protection = block();
  EXPECT_TRUE(protection->is_on());
  EXPECT_THAT(both_type(2), ElementsAre("key b", "key release b"));
  protection = nullptr;
  EXPECT_EQ(both_type(6).size(), 6u);
}

TEST_F(X11ProtectionsTest, TheBlockLetsGoOfWhatThePersonHeld) {
  // Keys that do not repeat, or their events would mix with those of the release.
  viewer->send_key(left_control, true);
  person.key(code_of_shift, true);
  person.key(code_of_super, true);
  person.button(1, true);
  window.wait_for_events(4);
  window.forget();
  const auto protection = block();
  EXPECT_THAT(window.held_down(), ElementsAre(fmt::format("key {}", code_of_control)));
  EXPECT_THAT(window.wait_for_events(3), testing::UnorderedElementsAre("key release Super_L", "key release Shift_L",
                                                                       testing::StartsWith("button release 1")));
}

constexpr std::uint32_t width = 800, height = 300;
constexpr std::uint32_t red = 0xff0000, green = 0x00ff00, blue = 0x0000ff, wallpaper = 0x3050a0, grey = 0x808080;

using Picture = std::vector<std::uint32_t>;

Picture pixels_of(std::span<const std::uint8_t> memory) {
  Picture pixels(memory.size() / 4);
  std::memcpy(pixels.data(), memory.data(), 4 * pixels.size());
  for (std::uint32_t& pixel : pixels) pixel &= 0xffffff;
  return pixels;
}

/// A desktop on two monitors, with a wallpaper and some windows.
class X11CoverTest : public testing::Test {
protected:
  X11CoverTest() {
    server.set_monitors({{"left", {0, 0, 400, height}}, {"right", {400, 0, 400, height}}});
    xcb_change_window_attributes(*x, x->root(), XCB_CW_BACK_PIXEL, &wallpaper);
    xcb_clear_area(*x, 0, x->root(), 0, 0, 0, 0);
    show({50, 20, 300, 200}, red);
    show({200, 100, 400, 150}, green);
    // Of the third one only the corners are there.
    const xcb_window_t shaped = show({250, 50, 200, 200}, blue);
    const std::array<xcb_rectangle_t, 2> corners{{{0, 0, 50, 50}, {150, 150, 50, 50}}};
    x->check(xcb_shape_rectangles_checked(*x, XCB_SHAPE_SO_SET, XCB_SHAPE_SK_BOUNDING, XCB_CLIP_ORDERING_UNSORTED,
                                          shaped, 0, 0, corners.size(), corners.data()));
  }

  xcb_window_t show(const Rectangle& area, std::uint32_t color, std::string_view program = "") const {
    const xcb_window_t window = xcb_generate_id(*x);
    const std::array<std::uint32_t, 2> values = {color, 1};
    xcb_create_window(*x, XCB_COPY_FROM_PARENT, window, x->root(), static_cast<std::int16_t>(area.left),
                      static_cast<std::int16_t>(area.top), static_cast<std::uint16_t>(area.width),
                      static_cast<std::uint16_t>(area.height), 3, XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT,
                      XCB_CW_BACK_PIXEL | XCB_CW_OVERRIDE_REDIRECT, values.data());
    xcb_change_property(*x, XCB_PROP_MODE_REPLACE, window, XCB_ATOM_WM_CLASS, XCB_ATOM_STRING, 8,
                        static_cast<std::uint32_t>(program.size()), program.data());
    x->check(xcb_map_window_checked(*x, window));
    return window;
  }

  /// What a person sees, and any other program.
  Picture screen() const { return server.shown({0, 0, width, height}); }

  /// What a viewer sees: all displays together, and the right one alone.
  std::pair<Picture, Picture> pictures() const {
    const auto region = seat->screen().open_region({0, 0, width, height}).value();
    const auto stream = seat->screen().open_stream(seat->displays().outputs()->at(1)).value();
    return {pixels_of(region->grab_region().value()), pixels_of(stream->next_picture(milliseconds(1))->memory)};
  }

  std::unique_ptr<Protection> cover() const { return seat->protections().cover_screens("A notice").value(); }

  /// True for a screen with a notice in the middle of each display and nothing else.
  static bool shows_only_notices(const Picture& picture) {
    for (const std::size_t middle : {200, 600}) {
      bool has_text = false;
      for (std::size_t x = middle - 50; x < middle + 50; ++x) has_text |= picture[height / 2 * width + x] > 0x808080;
      if (!has_text) return false;
    }
    return picture.front() == 0x141414 && std::ranges::all_of(picture, [](std::uint32_t pixel) {
             return (pixel & 0xff) >= 20 && pixel == (pixel & 0xff) * 0x010101;
           });
  }

  template <class Condition>
  static bool comes_true(Condition condition) {
    const Instant end = SteadyClock::now() + std::chrono::seconds(10);
    while (!condition()) {
      if (SteadyClock::now() > end) return false;
      std::this_thread::sleep_for(milliseconds(1));
    }
    return true;
  }

  VirtualServer server{{width, height}};
  const std::shared_ptr<X11Connection> x = X11Connection::open(server.display()).value();
  const std::shared_ptr<Seat> seat = x11_seat(server.display());
};

/// A program beside the test, ended with it.
class Program {
public:
  explicit Program(std::vector<std::string> arguments) {
    std::vector<char*> pointers;
    for (std::string& argument : arguments) pointers.push_back(argument.data());
    pointers.push_back(nullptr);
    posix_spawn_file_actions_t silence;
    posix_spawn_file_actions_init(&silence);
    posix_spawn_file_actions_addopen(&silence, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
    EXPECT_EQ(posix_spawnp(&process_, pointers[0], &silence, nullptr, pointers.data(), environ), 0);
    posix_spawn_file_actions_destroy(&silence);
  }
  ~Program() {
    kill(process_, SIGTERM);
    waitpid(process_, nullptr, 0);
  }
  Program(const Program&) = delete;
  Program& operator=(const Program&) = delete;

private:
  pid_t process_ = 0;
};

/// Alone, and beside a program that puts the screen together from its windows.
class X11CoverAnywhereTest : public X11CoverTest, public testing::WithParamInterface<bool> {
protected:
  void SetUp() override {
    if (!GetParam()) return;
    // The manager paints the root with the picture that the property names.
    const xcb_pixmap_t picture = xcb_generate_id(*x);
    xcb_create_pixmap(*x, x->screen().root_depth, picture, x->root(), width, height);
    const xcb_gcontext_t brush = xcb_generate_id(*x);
    xcb_create_gc(*x, brush, picture, XCB_GC_FOREGROUND, &grey);
    const xcb_rectangle_t whole = {0, 0, width, height};
    xcb_poly_fill_rectangle(*x, picture, brush, 1, &whole);
    x->check(xcb_change_property_checked(*x, XCB_PROP_MODE_REPLACE, x->root(), x->atom("_XROOTPMAP_ID"),
                                         XCB_ATOM_PIXMAP, 32, 1, &picture));
    start_manager();
    ASSERT_TRUE(comes_true([&] { return screen().back() == grey && screen()[40 * width + 200] == red; }));
  }

  void start_manager() {
    // Newer ones also paint the root over windows between two places that change at once, unless they always paint all.
    manager.emplace(std::vector<std::string>{"env", "DISPLAY=" + server.display(), "picom", "--backend", "xrender",
                                             "--config", "/dev/null", "--no-use-damage"});
  }

  /// At the upper edge, before all windows, as only a compositing manager can.
  void paint_panel(std::uint32_t color) const {
    const xcb_window_t canvas =
        x->reply(xcb_composite_get_overlay_window_reply, xcb_composite_get_overlay_window(*x, x->root()))
            .value()
            ->overlay_win;
    const xcb_gcontext_t brush = xcb_generate_id(*x);
    xcb_create_gc(*x, brush, canvas, XCB_GC_FOREGROUND, &color);
    const xcb_rectangle_t panel{0, 0, width, 10};
    x->check(xcb_poly_fill_rectangle_checked(*x, canvas, brush, 1, &panel));
  }

  std::optional<Program> manager;
};
INSTANTIATE_TEST_SUITE_P(Anywhere, X11CoverAnywhereTest, testing::Bool());

TEST_P(X11CoverAnywhereTest, HidesTheScreenFromPeopleButNotFromPictures) {
  const Picture before = screen();
  const auto pictures_before = pictures();
  EXPECT_EQ(pictures_before.first, before);
  auto protection = cover();
  // The manager may paint the screen once more as it was.
  EXPECT_TRUE(comes_true([&] {
    if (GetParam()) paint_panel(green);
    return shows_only_notices(screen());
  })) << "although an overview of all windows may be painted without the cover";
  EXPECT_EQ(pictures(), pictures_before);
  protection = nullptr;
  EXPECT_TRUE(comes_true([&] { return screen() == before; }));
  EXPECT_EQ(pictures(), pictures_before);
}

TEST_P(X11CoverAnywhereTest, LeavesPicturesThatGoOnWhenItIsGone) {
  const xcb_window_t window = show({600, 10, 100, 100}, red);
  const auto region = seat->screen().open_region({0, 0, width, height}).value();
  {
    const auto protection = cover();
    for (int i = 0; i < 20; ++i) region->grab_region().value();
  }
  // Longer than pictures are put together from windows.
  const Instant end = SteadyClock::now() + milliseconds(1500);
  while (SteadyClock::now() < end) {
    region->grab_region().value();
    std::this_thread::sleep_for(milliseconds(10));
  }
  xcb_change_window_attributes(*x, window, XCB_CW_BACK_PIXEL, &green);
  x->check(xcb_clear_area_checked(*x, 0, window, 0, 0, 0, 0));
  EXPECT_TRUE(comes_true([&] {
    return region->wait_for_change(milliseconds(100)).value() &&
           pixels_of(region->grab_region().value())[std::size_t{50} * width + 650] == green;
  }));
}

/// GNOME paints its panel, menus and sign-in screen so.
TEST_P(X11CoverAnywhereTest, LeavesNothingOutThatOnlyACompositingManagerPaints) {
  const auto region = seat->screen().open_region({0, 0, width, height}).value();
  const auto sees_panel = [&](std::uint32_t color) {
    paint_panel(color);
    return comes_true([&] {
      return region->wait_for_change(milliseconds(100)).value() &&
             pixels_of(region->grab_region().value()).front() == color;
    });
  };
  const auto let_pass = [&](Duration time) {
    const Instant end = SteadyClock::now() + time;
    while (SteadyClock::now() < end) {
      if (region->wait_for_change(milliseconds(10)).value()) region->grab_region().value();
    }
  };

  if (GetParam()) {
    const auto overlay = seat->open_overlay({0, 0, width, height}, "Marks").value();
    ASSERT_TRUE(overlay->draw({Mark{.points = {{20, 150}, {380, 150}}, .width = 9, .color = 0xffffff}}));
    let_pass(milliseconds(300));
    EXPECT_TRUE(sees_panel(green)) << "beside a mark";
  }
  auto protection = cover();
  let_pass(milliseconds(100));
  protection = nullptr;
  let_pass(milliseconds(500));
  EXPECT_TRUE(sees_panel(blue)) << "when the cover is gone";
}

/// A compositing manager that shows the screen in a window of its own, as GNOME's and KDE's do.
class PlayedManager {
public:
  explicit PlayedManager(const std::string& display) : x_(X11Connection::open(display).value()) {
    xcb_set_selection_owner(*x_, x_->root(), x_->atom("_NET_WM_CM_S0"), XCB_CURRENT_TIME);
    xcb_composite_redirect_subwindows(*x_, x_->root(), XCB_COMPOSITE_REDIRECT_MANUAL);
    const auto overlay =
        x_->reply(xcb_composite_get_overlay_window_reply, xcb_composite_get_overlay_window(*x_, x_->root()));
    overlay_ = overlay.value()->overlay_win;
    xcb_create_window(*x_, XCB_COPY_FROM_PARENT, screen_, overlay_, 0, 0, width, height, 0,
                      XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, 0, nullptr);
    x_->check(xcb_map_window_checked(*x_, screen_));
  }

  Picture paint(std::uint32_t color) const {
    xcb_change_window_attributes(*x_, screen_, XCB_CW_BACK_PIXEL, &color);
    x_->check(xcb_clear_area_checked(*x_, 0, screen_, 0, 0, 0, 0));
    return Picture(std::size_t{width} * height, color);
  }

  void paint_part(const xcb_rectangle_t& part, std::uint32_t color) const {
    const xcb_gcontext_t brush = xcb_generate_id(*x_);
    xcb_create_gc(*x_, brush, screen_, XCB_GC_FOREGROUND, &color);
    x_->check(xcb_poly_fill_rectangle_checked(*x_, screen_, brush, 1, &part));
  }

  /// XFCE's has one that fills only the monitors that it knows. GNOME's lets nobody else ask the server anything while
  /// monitors are switched on.
  void set_width(std::uint32_t new_width, Duration switching_on = {}) const {
    xcb_grab_server(*x_);
    xcb_flush(*x_);
    std::this_thread::sleep_for(switching_on);
    xcb_configure_window(*x_, screen_, XCB_CONFIG_WINDOW_WIDTH, &new_width);
    x_->check(xcb_ungrab_server_checked(*x_));
  }

  /// GNOME's and Cinnamon's show a window that fills the screen through a hole in theirs, and XFCE's takes its own
  /// away, unless the window wants none of that.
  bool may_let_through(xcb_window_t window) const {
    const auto wish =
        x_->reply(xcb_get_property_reply,
                  xcb_get_property(*x_, 0, window, x_->atom("_NET_WM_BYPASS_COMPOSITOR"), XCB_ATOM_CARDINAL, 0, 1));
    return wish.value()->value_len == 0 || *static_cast<std::uint32_t*>(xcb_get_property_value(wish->get())) != 2;
  }
  void let_through(xcb_window_t window) const {
    xcb_composite_unredirect_window(*x_, window, XCB_COMPOSITE_REDIRECT_MANUAL);
    x_->check(xcb_shape_rectangles_checked(*x_, XCB_SHAPE_SO_SET, XCB_SHAPE_SK_BOUNDING, XCB_CLIP_ORDERING_UNSORTED,
                                           overlay_, 0, 0, 0, nullptr));
  }
  void hide() const { x_->check(xcb_unmap_window_checked(*x_, overlay_)); }
  void hide_for(xcb_window_t window) const {
    xcb_composite_unredirect_window(*x_, window, XCB_COMPOSITE_REDIRECT_MANUAL);
    hide();
  }

private:
  const std::shared_ptr<X11Connection> x_;
  const xcb_window_t screen_ = xcb_generate_id(*x_);
  xcb_window_t overlay_ = XCB_NONE;
};

TEST_F(X11CoverTest, HidesWhatOnlyACompositingManagerPaints) {
  const Picture windows = pictures().first;
  std::optional<PlayedManager> manager(server.display());
  manager->paint(red);
  const auto region = seat->screen().open_region({0, 0, width, height}).value();
  const auto turns_into = [&](const Picture& picture) {
    return comes_true([&] {
      return region->wait_for_change(milliseconds(100)).value() && pixels_of(region->grab_region().value()) == picture;
    });
  };
  const auto sees_windows = [&] {
    const auto picture = region->grab_region();
    return picture && pixels_of(*picture)[40 * width + 200] == red;
  };
  const auto hides_all = [&] { return shows_only_notices(screen()); };
  const xcb_window_t screen_saver = show({0, 0, width, height}, red);
  auto protection = cover();
  EXPECT_FALSE(manager->may_let_through(screen_saver));
  manager->let_through(screen_saver);
  EXPECT_TRUE(comes_true(hides_all)) << "although the wish may come too late";
  manager->hide();
  EXPECT_TRUE(comes_true(hides_all));
  EXPECT_TRUE(comes_true(sees_windows)) << "as XFCE's doesn't paint what it gives way to";
  x->check(xcb_unmap_window_checked(*x, screen_saver));
  EXPECT_TRUE(turns_into(manager->paint(green))) << "as people would see it";
  EXPECT_EQ(pictures().first, manager->paint(green)) << "also when somebody begins to watch now";
  cover();
  EXPECT_TRUE(hides_all()) << "although another host's cover is gone";
  EXPECT_TRUE(turns_into(manager->paint(blue)));
  const auto overlay = seat->open_overlay({0, 0, width, height}, "Marks").value();
  ASSERT_TRUE(overlay->draw({Mark{.points = {{20, 290}, {380, 290}}, .width = 9, .color = 0xffffff}}));
  EXPECT_TRUE(hides_all());
  ASSERT_TRUE(overlay->draw({}));

  manager->set_width(width / 2, milliseconds(1100));
  std::this_thread::sleep_for(milliseconds(100));
  EXPECT_FALSE(sees_windows()) << "which GNOME may have locked; its screen grows a moment after a monitor came";
  EXPECT_TRUE(comes_true(sees_windows)) << "as nothing else has all of the screen";
  EXPECT_TRUE(hides_all());
  manager->set_width(width);
  EXPECT_TRUE(turns_into(manager->paint(green)));

  const xcb_window_t second = show({0, 0, width, height}, blue, "cs-backup-locker");
  x->check(xcb_map_window_checked(*x, screen_saver));
  const std::uint32_t above = XCB_STACK_MODE_ABOVE;
  x->check(xcb_configure_window_checked(*x, screen_saver, XCB_CONFIG_WINDOW_STACK_MODE, &above));
  EXPECT_TRUE(comes_true(sees_windows)) << "as Cinnamon's paints the wrong one in front";
  EXPECT_FALSE(manager->may_let_through(second));
  EXPECT_TRUE(hides_all());
  for (const xcb_window_t window : {screen_saver, second}) x->check(xcb_destroy_window_checked(*x, window));
  EXPECT_TRUE(turns_into(manager->paint(green)));

  const xcb_window_t menu = show({600, 10, 100, 100}, red);
  manager.reset();
  for (int i = 0; i < 100; ++i) ASSERT_TRUE(hides_all()) << "although a menu was in front of all other windows";
  x->check(xcb_destroy_window_checked(*x, menu));
  EXPECT_TRUE(turns_into(windows));
  // The next one begins so, long before it shows them in its own way.
  x->check(xcb_composite_redirect_subwindows_checked(*x, x->root(), XCB_COMPOSITE_REDIRECT_MANUAL));
  EXPECT_TRUE(hides_all()) << "although no window is on the screen any more";
  x->check(xcb_composite_unredirect_subwindows_checked(*x, x->root(), XCB_COMPOSITE_REDIRECT_MANUAL));
  manager.emplace(server.display());
  EXPECT_TRUE(comes_true(hides_all)) << "although the manager came later";
  EXPECT_TRUE(turns_into(manager->paint(blue)));
  EXPECT_TRUE(hides_all());
  const xcb_window_t later = show({600, 10, 100, 100}, red);
  EXPECT_TRUE(comes_true([&] { return !manager->may_let_through(later); }));
  protection = nullptr;
  EXPECT_TRUE(manager->may_let_through(later));
  EXPECT_EQ(screen(), manager->paint(blue));
  EXPECT_TRUE(turns_into(manager->paint(red)));
}

TEST_F(X11CoverTest, HidesWhatANewMonitorShows) {
  const auto set_width = [&](std::uint16_t new_width) {
    return x->check(xcb_randr_set_screen_size_checked(*x, x->root(), new_width, height, 400, 100)).has_value();
  };
  const auto resources =
      x->reply(xcb_randr_get_screen_resources_current_reply, xcb_randr_get_screen_resources_current(*x, x->root()));
  const auto off = xcb_randr_set_crtc_config(*x, *xcb_randr_get_screen_resources_current_crtcs(resources->get()), 0, 0,
                                             0, 0, XCB_NONE, XCB_RANDR_ROTATION_ROTATE_0, 0, nullptr);
  ASSERT_TRUE(x->reply(xcb_randr_set_crtc_config_reply, off));
  ASSERT_TRUE(set_width(width / 2));
  const auto protection = cover();
  ASSERT_TRUE(set_width(width));
  EXPECT_TRUE(std::ranges::all_of(screen(), [](std::uint32_t pixel) { return pixel == (pixel & 0xff) * 0x010101; }));
}

/// XFCE's compositing manager hides all that it shows while a lock screen fills a display.
TEST_F(X11CoverTest, ShowsTheLockScreenThatACompositingManagerGivesWayTo) {
  const PlayedManager manager(server.display());
  manager.paint(green);
  const xcb_window_t lock_screen = show({0, 0, width, height}, red);
  manager.hide_for(lock_screen);
  const auto region = seat->screen().open_region({0, 0, width, height}).value();
  const auto sees = [&](std::uint32_t color) {
    return comes_true([&] {
      return region->wait_for_change(milliseconds(100)).value() &&
             pixels_of(region->grab_region().value())[40 * width + 200] == color;
    });
  };
  EXPECT_TRUE(sees(red));
  auto protection = cover();
  EXPECT_TRUE(comes_true([&] { return shows_only_notices(screen()); }));
  xcb_change_window_attributes(*x, lock_screen, XCB_CW_BACK_PIXEL, &blue);
  x->check(xcb_clear_area_checked(*x, 0, lock_screen, 0, 0, 0, 0));
  EXPECT_TRUE(sees(blue)) << "and not what was there before the lock";
  protection = nullptr;
  EXPECT_EQ(screen()[40 * width + 200], blue) << "also for people";

  protection = cover();
  x->check(xcb_destroy_window_checked(*x, lock_screen));
  EXPECT_TRUE(sees(green));
  protection = nullptr;
  EXPECT_EQ(screen(), manager.paint(green)) << "as the manager shows all again";
}

/// GNOME locks the screen without a window.
TEST_F(X11CoverTest, MarksShowNothingThatACompositingManagerHides) {
  const PlayedManager manager(server.display());
  const Picture locked = manager.paint(grey);
  const auto region = seat->screen().open_region({0, 0, width, height}).value();
  EXPECT_EQ(pixels_of(region->grab_region().value()), locked);
  const auto overlay = seat->open_overlay({0, 0, width, height}, "Marks").value();
  const auto line = [](double top) { return Mark{.points = {{20, top}, {780, top}}, .width = 9, .color = 0xffffff}; };
  ASSERT_TRUE(overlay->draw({line(150), line(290)}));
  EXPECT_EQ(pixels_of(region->grab_region().value()), locked);
  EXPECT_EQ(pictures().first, locked) << "also for those who begin to watch now";

  ASSERT_TRUE(overlay->draw({line(290)}));
  manager.paint(blue);
  EXPECT_TRUE(comes_true([&] {
    return region->wait_for_change(milliseconds(100)).value() &&
           pixels_of(region->grab_region().value())[std::size_t{150} * width + 200] == blue;
  })) << "when only another mark is left";
}

TEST_F(X11CoverTest, MenusThatCloseAtOnceHoldUpNoPicture) {
  const PlayedManager manager(server.display());
  manager.paint(red);
  const auto region = seat->screen().open_region({0, 0, width, height}).value();
  region->grab_region().value();
  const xcb_window_t menu = show({600, 10, 100, 100}, blue);
  x->check(xcb_unmap_window_checked(*x, menu));
  x->check(xcb_destroy_window_checked(*x, show({600, 10, 100, 100}, blue)));
  const Picture changed = manager.paint(green);
  EXPECT_EQ(pixels_of(region->grab_region().value()), changed);
}

/// An arrow turns with each step of the technician's mouse, and a compositing manager shows each a moment later.
TEST_F(X11CoverTest, MarksAreInNoPictureWhereTheyWereAMomentAgo) {
  const PlayedManager manager(server.display());
  const Picture bare = manager.paint(grey);
  const auto line = [](double top) { return Mark{.points = {{20, top}, {780, top}}, .width = 9, .color = 0xffffff}; };
  const struct {
    const char* name;
    std::function<void(Overlay&)> change;
  } cases[] = {
      {"another shape", [&](Overlay& overlay) { overlay.draw({line(250)}); }},
      {"another place", [](Overlay& overlay) { overlay.move(0, 50); }},
  };
  for (const bool is_known : {true, false}) {
    for (const auto& [name, change] : cases) {
      SCOPED_TRACE(fmt::format("{}, {}", name, is_known ? "known" : "new"));
      const auto region = seat->screen().open_region({0, 0, width, height}).value();
      region->grab_region().value();
      const auto overlay = seat->open_overlay({0, 0, width, height}, "Marks").value();
      if (is_known) {
        ASSERT_TRUE(overlay->draw({line(50)}));
        region->grab_region().value();
      }
      ASSERT_TRUE(overlay->draw({line(100)}));
      change(*overlay);
      manager.paint_part({20, 97, 760, 6}, 0xffffff);
      EXPECT_EQ(pixels_of(region->grab_region().value()), bare);
      manager.paint(grey);
    }
  }
}

TEST_F(X11CoverTest, PicturesEndWithTheirServerAlsoWhenAMarkHasJustCome) {
  const auto region = seat->screen().open_region({0, 0, width, height}).value();
  const auto overlay = seat->open_overlay({0, 0, width, height}, "Marks").value();
  Mark mark{.points = {{20, 150}, {380, 150}}, .width = 9};
  ASSERT_TRUE(overlay->draw({mark}));
  region->grab_region().value();
  mark.is_highlight = true;
  ASSERT_TRUE(overlay->draw({mark}));
  (void)region->wait_for_change(Duration(0));  // hears of the mark, and has no time to look
  server.stop();
  EXPECT_FALSE(region->grab_region());
}

TEST_P(X11CoverAnywhereTest, IsTheOnlyNewWindowForACompositingManager) {
  const auto lowest_window = [&] {
    return *xcb_query_tree_children(x->reply(xcb_query_tree_reply, xcb_query_tree(*x, x->root())).value().get());
  };
  const xcb_window_t before = lowest_window();
  const auto overlay = seat->open_overlay({0, 0, width, height}, "Marks").value();
  ASSERT_TRUE(overlay->draw({Mark{.points = {{20, 150}, {380, 150}}, .width = 9, .color = 0xffffff}}));
  const auto region = seat->screen().open_region({0, 0, width, height}).value();
  region->grab_region().value();
  if (!GetParam()) start_manager();  // so it comes later
  EXPECT_TRUE(comes_true([&] {
    if (region->wait_for_change(milliseconds(10)).value()) region->grab_region().value();
    return lowest_window() == before;
  })) << "some managers would show another one to people, before all others";
}

TEST_F(X11CoverTest, ShowsAViewerWhatHappensBeneath) {
  const auto protection = cover();
  const auto region = seat->screen().open_region({0, 0, width, height}).value();
  region->grab_region().value();
  const auto turns = [&](std::size_t left, std::size_t top, std::uint32_t color) {
    return comes_true([&] {
      return region->wait_for_change(milliseconds(100)).value() &&
             pixels_of(region->grab_region().value())[top * width + left] == color;
    });
  };
  const xcb_window_t window = show({600, 10, 100, 100}, red);
  EXPECT_TRUE(turns(650, 50, red));
  EXPECT_TRUE(comes_true([&] { return shows_only_notices(screen()); })) << "although the window came to the front";
  xcb_change_window_attributes(*x, window, XCB_CW_BACK_PIXEL, &green);
  x->check(xcb_clear_area_checked(*x, 0, window, 10, 10, 1, 1));
  EXPECT_TRUE(turns(613, 23, green));
  const std::array<std::uint32_t, 2> size = {120, 100};
  x->check(xcb_configure_window_checked(*x, window, XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT, size.data()));
  EXPECT_TRUE(turns(715, 50, green));
  x->check(xcb_destroy_window_checked(*x, window));
  EXPECT_TRUE(turns(650, 50, wallpaper));
  EXPECT_TRUE(comes_true([&] {
    region->grab_region().value();
    return !region->wait_for_change(milliseconds(100)).value();
  })) << "nothing changes any more";
}

TEST_P(X11CoverAnywhereTest, IsInNoPictureHoweverOftenItComesAndGoes) {
  const Picture before = screen();
  const auto region = seat->screen().open_region({0, 0, width, height}).value();
  std::atomic<bool> is_over = false;
  std::thread switches([&] {
    for (int i = 0; i < 100; ++i) cover();
    is_over = true;
  });
  int pictures = 0, wrong = 0;
  for (; !is_over; ++pictures) wrong += pixels_of(region->grab_region().value()) != before;
  switches.join();
  EXPECT_EQ(wrong, 0) << "of " << pictures;
  EXPECT_GT(pictures, 5);
}

TEST_F(X11CoverTest, ShowsAViewerNoMoreOfAFrameThanPeopleSee) {
  xcb_set_selection_owner(*x, x->root(), x->atom("_NET_WM_CM_S0"), XCB_CURRENT_TIME);
  const xcb_window_t frame = show({600, 10, 100, 100}, red), program = xcb_generate_id(*x);
  xcb_create_window(*x, XCB_COPY_FROM_PARENT, program, frame, 10, 20, 80, 70, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT,
                    XCB_COPY_FROM_PARENT, XCB_CW_BACK_PIXEL, &green);
  const auto set_frame = [&](const std::array<std::uint32_t, 4>& sides) {
    x->check(xcb_change_property_checked(*x, XCB_PROP_MODE_REPLACE, program, x->atom("_NET_FRAME_EXTENTS"),
                                         XCB_ATOM_CARDINAL, 32, sides.size(), sides.data()));
  };
  set_frame({2, 2, 12, 2});
  x->check(xcb_map_window_checked(*x, program));
  const auto protection = cover();
  const auto region = seat->screen().open_region({603, 13, 100, 100}).value();
  const auto diagonal = [&] {
    const Picture picture = pixels_of(region->grab_region().value());
    return std::array{picture[707], picture[909], picture[5050], picture[9191], picture[9393]};
  };
  EXPECT_THAT(diagonal(), ElementsAre(grey, red, green, red, grey));

  set_frame({});
  const std::array<std::uint32_t, 4> whole = {0, 0, 100, 100};
  x->check(xcb_configure_window_checked(
      *x, program, XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y | XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT,
      whole.data()));
  EXPECT_TRUE(comes_true([&] { return diagonal() == std::array{green, green, green, green, green}; }));
}

TEST_F(X11CoverTest, AsksForAllPartsOfAWindowAtOnce) {
  xcb_set_selection_owner(*x, x->root(), x->atom("_NET_WM_CM_S0"), XCB_CURRENT_TIME);
  const xcb_window_t program = show({600, 10, 100, 100}, red);
  for (int i = 0; i < 500; ++i) {
    xcb_create_window(*x, XCB_COPY_FROM_PARENT, xcb_generate_id(*x), program, 0, 0, 1, 1, 0,
                      XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, 0, nullptr);
  }
  x->check(xcb_no_operation_checked(*x));
  const auto protection = cover();
  const auto region = seat->screen().open_region({0, 0, width, height}).value();
  const auto times_written = [] {
    std::ifstream counters("/proc/thread-self/io");
    std::string name;
    long count = 0;
    while (counters >> name >> count && name != "syscw:") {
    }
    return count;
  };
  const long before = times_written();
  ASSERT_GT(before, 0);
  region->grab_region().value();
  EXPECT_LT(times_written() - before, 100) << "although there are 500 parts";
}

TEST_F(X11CoverTest, GoesAlsoWhileAnotherProgramKeepsComingToTheFront) {
  const xcb_window_t rival = show({600, 10, 100, 100}, red);
  const Picture before = screen();
  std::atomic<int> times_raised = 0;
  std::atomic<bool> has_given_up = false;
  const std::jthread program([&](const std::stop_token& stop) {
    const std::uint32_t events = XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY, above = XCB_STACK_MODE_ABOVE;
    const auto own = X11Connection::open(server.display()).value();
    xcb_change_window_attributes(*own, own->root(), XCB_CW_EVENT_MASK, &events);
    xcb_configure_window(*own, rival, XCB_CONFIG_WINDOW_STACK_MODE, &above);  // the cover may have been faster
    const Instant end = SteadyClock::now() + std::chrono::seconds(10);
    while (!stop.stop_requested() && !has_given_up) {
      while (const X11Reply<xcb_generic_event_t> event{xcb_poll_for_event(*own)}) {
        const int type = event->response_type & 0x7f;
        if (type != XCB_CONFIGURE_NOTIFY && type != XCB_MAP_NOTIFY) continue;
        if (reinterpret_cast<const xcb_configure_notify_event_t&>(*event).window == rival) continue;
        xcb_configure_window(*own, rival, XCB_CONFIG_WINDOW_STACK_MODE, &above);
        ++times_raised;
      }
      xcb_flush(*own);
      std::this_thread::sleep_for(milliseconds(1));
      has_given_up = SteadyClock::now() > end;
    }
  });
  auto protection = cover();
  EXPECT_TRUE(comes_true([&] { return times_raised > 5; }));
  protection = nullptr;
  EXPECT_FALSE(has_given_up) << "the cover waited for the other program";
  EXPECT_EQ(screen(), before);
}

/// As a common sign-in screen does, which runs without a window manager.
void raise_and_focus_new_windows(const std::stop_token& stop, const X11Connection& x) {
  const std::uint32_t events = XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY, above = XCB_STACK_MODE_ABOVE;
  xcb_change_window_attributes(x, x.root(), XCB_CW_EVENT_MASK, &events);
  const xcb_atom_t type = x.atom("_NET_WM_WINDOW_TYPE"), notification = x.atom("_NET_WM_WINDOW_TYPE_NOTIFICATION");
  while (!stop.stop_requested()) {
    while (const X11Reply<xcb_generic_event_t> event{xcb_poll_for_event(x)}) {
      if ((event->response_type & 0x7f) != XCB_MAP_NOTIFY) continue;
      const xcb_window_t window = reinterpret_cast<const xcb_map_notify_event_t&>(*event).window;
      const auto kind =
          x.reply(xcb_get_property_reply, xcb_get_property(x, 0, window, type, XCB_ATOM_ATOM, 0, 1)).value();
      const bool is_known = kind->value_len == 1;
      if (is_known && *static_cast<xcb_atom_t*>(xcb_get_property_value(kind.get())) == notification) continue;
      xcb_configure_window(x, window, XCB_CONFIG_WINDOW_STACK_MODE, &above);
      xcb_set_input_focus(x, XCB_INPUT_FOCUS_PARENT, window, XCB_CURRENT_TIME);
    }
    xcb_flush(x);
    std::this_thread::sleep_for(milliseconds(1));
  }
}

TEST_F(X11CoverTest, TakesNoKeysOrClicksWhereNewWindowsGetThem) {
  WatcherWindow window(server.display());
  const auto viewer = seat->open_input();
  const auto pictures_before = pictures();
  const std::jthread sign_in_screen([own = X11Connection::open(server.display()).value()](const std::stop_token& stop) {
    raise_and_focus_new_windows(stop, *own);
  });
  std::this_thread::sleep_for(milliseconds(50));
  const auto protection = cover();
  const auto region = seat->screen().open_region({0, 0, width, height}).value();
  region->grab_region().value();
  std::this_thread::sleep_for(milliseconds(50));
  EXPECT_EQ(pixels_of(region->grab_region().value()), pictures_before.first);
  viewer->send_key(key_b, true);
  viewer->send_button(MouseButton::left, true);
  EXPECT_THAT(window.wait_for_events(2), ElementsAre("key b", testing::StartsWith("button 1")));
}

TEST_P(X11CoverAnywhereTest, MarksAreSeenByPeopleButInNoPicture) {
  const Picture before = screen();
  const auto pictures_before = pictures();
  auto overlay = seat->open_overlay({400, 0, 400, height}, "Marks").value();
  // A trace of what lies beneath comes through.
  const auto is_near = [](std::uint32_t pixel, std::uint32_t color) { return ((pixel ^ color) & 0xf0f0f0) == 0; };
  const auto shows = [&](std::size_t left, std::size_t top, std::uint32_t color) {
    return comes_true([&] { return is_near(screen()[top * width + left], color); });
  };
  const auto line = [](double top, bool is_highlight) {
    return Mark{.points = {{20, top}, {380, top}}, .width = 9, .color = 0xffffff, .is_highlight = is_highlight};
  };
  ASSERT_TRUE(overlay->draw({line(40, false), line(282, true)}));
  EXPECT_TRUE(shows(600, 40, 0xffffff));
  // The highlight lets something through: other rows, or a part of each.
  const std::uint32_t beneath = before[282 * width + 600];
  EXPECT_TRUE(comes_true([&] {
    const Picture now = screen();
    return now[282 * width + 600] != beneath && now[283 * width + 600] != 0xffffff;
  }));
  EXPECT_EQ(screen()[40 * width + 200], before[40 * width + 200]) << "on the other display";
  EXPECT_EQ(pictures(), pictures_before);

  show({500, 0, 200, 100}, red);
  ASSERT_TRUE(overlay->raise());
  EXPECT_TRUE(shows(600, 40, 0xffffff)) << "although a window came to the front";
  if (GetParam()) EXPECT_NE(screen()[40 * width + 600], 0xffffff) << "or some desktops paint a shadow";
  ASSERT_TRUE(overlay->set_visibility(0.5));
  EXPECT_TRUE(comes_true([&] { return !is_near(screen()[40 * width + 600], 0xffffff); }));
  ASSERT_TRUE(overlay->set_visibility(1));
  ASSERT_TRUE(overlay->draw({line(150, false)}));
  EXPECT_TRUE(shows(600, 150, 0xffffff));
  EXPECT_TRUE(shows(600, 40, red));
  overlay = nullptr;
  EXPECT_TRUE(comes_true([&] { return screen()[150 * width + 600] == before[150 * width + 600]; }));
}

TEST(X11OverlayTest, EndlessScribblesKeepNoServerBusy) {
  const VirtualServer server{{1920, 1080}};
  const auto overlay = x11_seat(server.display())->open_overlay({0, 0, 1920, 1080}, "Marks").value();
  std::minstd_rand random;
  for (const int corners : {300, 3000, 4000}) {
    Mark scribble{.width = 3, .color = red};
    for (int i = 0; i < corners; ++i) {
      scribble.points.push_back({static_cast<double>(random() % 1920), static_cast<double>(random() % 1080)});
    }
    ASSERT_TRUE(overlay->draw({scribble}));
    EXPECT_NE(std::ranges::count(server.shown({0, 0, 1920, 1080}), red), 0);
  }
  std::vector<Mark> scribbles;
  for (int i = 0; i < 300; ++i) {
    Mark& scribble = scribbles.emplace_back(Mark{.width = 3, .color = red});
    for (int corner = 0; corner < 4000; ++corner) {
      scribble.points.push_back({static_cast<double>(random() % 1920), static_cast<double>(random() % 1080)});
    }
  }
  scribbles.push_back({.points = {{0, 0}, {1919, 0}}, .width = 3, .color = 0x0000ff});
  const auto start = SteadyClock::now();
  ASSERT_TRUE(overlay->draw(scribbles));
  EXPECT_LT(SteadyClock::now() - start, std::chrono::seconds(15)) << "nor this computer";
  EXPECT_NE(std::ranges::count(server.shown({0, 0, 1920, 1080}), 0x0000ff), 0) << "the newest is there";
  clockid_t clock{};
  timespec spent{};
  ASSERT_EQ(clock_getcpuclockid(server.process(), &clock), 0);
  ASSERT_EQ(clock_gettime(clock, &spent), 0);
  EXPECT_LT(spent.tv_sec, 1);
}

TEST_F(X11CoverTest, GoesWithItsProcess) {
  const Picture before = screen();
  std::array<int, 2> ends;
  ASSERT_EQ(pipe(ends.data()), 0);
  const pid_t process = fork();
  if (process == 0) {
    const auto seat_of_child = x11_seat(server.display());
    const auto covered = seat_of_child->protections().cover_screens("A notice");
    const auto blocked = seat_of_child->protections().block_input();
    const char is_on = covered && blocked ? 'y' : 'n';
    setpgid(0, 0);
    const bool is_first = fork() != 0;  // the other one stays
    if (!is_first || write(ends[1], &is_on, 1) == 1) pause();
    _exit(0);
  }
  char is_on = 'n';
  EXPECT_EQ(read(ends[0], &is_on, 1), 1);
  EXPECT_EQ(is_on, 'y');
  EXPECT_TRUE(comes_true([&] { return shows_only_notices(screen()); }));
  kill(process, SIGKILL);
  waitpid(process, nullptr, 0);
  EXPECT_TRUE(comes_true([&] { return screen() == before; }));
  WatcherWindow window(server.display());
  PersonsHands(server.display()).key(code_of_a, true);
  EXPECT_THAT(window.wait_for_events(1), ElementsAre("key a"));
  for (const int end : ends) close(end);
  kill(-process, SIGKILL);
}

}  // namespace
}  // namespace zelto::platform
