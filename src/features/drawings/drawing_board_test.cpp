/*
 * Checks how the board joins, bounds, takes back and fades strokes, and how strokes become marks
 * on a display. Times are offsets from one fixed start and are passed in, so no test has to wait.
 * Two viewers with random ids show that numbers, limits and undoing are kept apart for each
 * viewer.
 */
#include "features/drawings/drawing_board.hpp"

#include <gmock/gmock.h>

#include <chrono>

#include "features/drawings/marks.hpp"

namespace zelto::features {
namespace {

using namespace std::chrono_literals;
using platform::Mark;
using testing::ElementsAre;
using wire::drawing::Clear;
using wire::drawing::Point;
using wire::drawing::Stroke;
using wire::drawing::Tool;
using wire::drawing::Undo;

class Board : public testing::Test {
protected:
  bool draw(std::uint16_t id, std::vector<Point> points, bool done = true, Duration at = {}) {
    return board_.apply(viewer_, Stroke{.id = id, .points = std::move(points), .done = done}, start_ + at);
  }
  // The number of points of each stroke, in the order of the board, tells the strokes apart in the
  // checks below.
  std::vector<std::size_t> sizes() const {
    std::vector<std::size_t> sizes;
    for (const Stroke& stroke : board_.strokes()) sizes.push_back(stroke.points.size());
    return sizes;
  }

  const Uuid viewer_ = Uuid::random(), other_ = Uuid::random();
  const Instant start_ = SteadyClock::now();
  DrawingBoard board_;
};

TEST_F(Board, joins_the_messages_of_a_stroke) {
  EXPECT_TRUE(draw(7, {{1, 1}, {2, 2}}, false));
  EXPECT_TRUE(board_.apply(other_, Stroke{.id = 7, .points = {{9, 9}}, .done = true}, start_));
  EXPECT_TRUE(draw(7, {{3, 3}}, false));
  EXPECT_TRUE(draw(7, {}));
  // Two points and one more make 3 for this viewer; the other's stroke with the same number stays
  // apart with 1.
  EXPECT_THAT(sizes(), ElementsAre(3, 1));
  EXPECT_FALSE(draw(7, {})) << "which is complete";
  EXPECT_FALSE(draw(8, {})) << "which nobody began";
  EXPECT_TRUE(draw(7, {{4, 4}, {5, 5}}));
  EXPECT_THAT(sizes(), ElementsAre(1, 2)) << "a new stroke with an old number";
}

TEST_F(Board, takes_back_only_what_the_same_viewer_drew) {
  draw(1, {{1, 1}});
  draw(2, {{1, 1}, {2, 2}});
  board_.apply(other_, Stroke{.id = 1, .points = {{1, 1}, {2, 2}, {3, 3}}, .done = true}, start_);
  EXPECT_TRUE(board_.apply(viewer_, Undo{}, start_));
  // Undo took the stroke of 2 points, the newest of this viewer, although the other's stroke of 3
  // came later.
  EXPECT_THAT(sizes(), ElementsAre(1, 3));
  EXPECT_TRUE(board_.apply(other_, Clear{}, start_));
  EXPECT_FALSE(board_.apply(other_, Undo{}, start_));
  EXPECT_THAT(sizes(), ElementsAre(1));
}

TEST_F(Board, is_bounded) {
  for (std::uint16_t i = 0; i < 100; ++i) EXPECT_TRUE(draw(i, {{i, i}}));
  board_.apply(other_, Stroke{.points = {{1, 1}}, .done = true}, start_);
  // Strokes 0 to 99 fill this viewer's limit, so number 100 pushes out number 0. The other
  // viewer's single stroke does not count, which makes 101 in all.
  EXPECT_TRUE(draw(100, {{100, 100}}));
  EXPECT_EQ(board_.strokes().size(), 101u);
  EXPECT_EQ(board_.strokes().front().id, 1) << "the oldest one of that viewer has gone";

  const std::vector<Point> many(64, {5, 5});
  // 70 messages of 64 points would be 4480, but the limit of 4096 is reached after 64 of them.
  // Those that follow still count as changes.
  for (int i = 0; i < 70; ++i) EXPECT_TRUE(draw(500, many, false));
  EXPECT_EQ(board_.strokes().back().points.size(), 4096u);

  // 101 messages and then 70 make 171, so these 29 bring the count to 200, all within the first
  // second.
  for (int i = 171; i < 200; ++i) EXPECT_TRUE(draw(500, many, false, 999ms));
  EXPECT_FALSE(draw(500, many, false, 999ms)) << "the 201st message of a second";
  // The other viewer has a count of its own and is not held back.
  EXPECT_TRUE(board_.apply(other_, Undo{}, start_));
  EXPECT_TRUE(draw(500, many, false, 1s));
}

TEST_F(Board, fades_after_the_last_change) {
  const auto part = [&](Duration at) {
    // Asking has an effect, as it clears a board that has faded away, so the times below must not
    // go backwards.
    const auto visibility = board_.visibility(start_ + at);
    return visibility ? visibility->part : -1;
  };
  EXPECT_EQ(part(0s), -1);
  draw(1, {{1, 1}}, false);
  EXPECT_EQ(part(0s), 1);
  draw(1, {{2, 2}}, false, 4s);
  // The change at 4 s keeps everything fully visible until 9 s.
  EXPECT_EQ(part(8999ms), 1);
  EXPECT_EQ(board_.visibility(start_ + 5s)->until, start_ + 9s);
  // 300 of the 600 ms of fading have passed.
  EXPECT_NEAR(part(9300ms), 0.5, 0.001);
  draw(2, {{1, 1}}, true, 9500ms);
  EXPECT_EQ(part(9500ms), 1) << "with what was there before";
  EXPECT_EQ(board_.strokes().size(), 2u);
  // The last change at 9.5 s gives full sight until 14.5 s, and the fading ends at 15.1 s.
  EXPECT_EQ(part(15100ms), -1);
  EXPECT_TRUE(board_.strokes().empty());
}

TEST(Marks, have_the_size_of_their_display) {
  const auto marks = [](const Stroke& stroke) { return marks_of({stroke}, 1920, 1080); };
  const auto highlight = marks({.tool = Tool::highlighter, .width = 4, .points = {{0, 0}, {0, 0}, {65535, 65535}}});
  ASSERT_EQ(highlight.size(), 1u);
  EXPECT_EQ(highlight[0].width, 36);
  EXPECT_TRUE(highlight[0].is_highlight);
  // The repeated first point is dropped, and the largest coordinate falls on the last pixel, not
  // beyond it.
  EXPECT_THAT(highlight[0].points, ElementsAre(Mark::Point{0, 0}, Mark::Point{1919, 1079}));
  EXPECT_EQ(marks({.color = 3, .points = {{5, 5}, {5, 5}}}).at(0).kind, Mark::Kind::dot);

  // An arrow to the right, 960 pixels long.
  const auto arrow = marks({.tool = Tool::arrow, .points = {{0, 0}, {9, 9}, {32784, 0}}});
  ASSERT_EQ(arrow.size(), 2u);
  // 32784 of 65535 on 1920 pixels is about 959.98, hence the tolerance. The head is 12 pixels
  // long, and the shaft stops at 0.8 of that before the tip.
  EXPECT_NEAR(arrow[0].points.back().x, 960 - 0.8 * 12, 0.05) << "the shaft ends inside the head";
  ASSERT_EQ(arrow[1].kind, Mark::Kind::area);
  EXPECT_NEAR(arrow[1].points[0].x, 960, 0.05);
  EXPECT_NEAR(arrow[1].points[1].x, 948, 0.05);
  EXPECT_NEAR(arrow[1].points[1].y, 0.53 * 12, 0.05);
  EXPECT_NEAR(arrow[1].points[2].y, -0.53 * 12, 0.05);
  // 200 of 65535 is just under 6 pixels, shorter than a head of 12, so no shaft is left.
  EXPECT_EQ(marks({.tool = Tool::arrow, .points = {{0, 0}, {200, 0}}}).at(0).kind, Mark::Kind::area) << "only a head";
  // Only the two ends count for an arrow; they are the same here, wherever the stroke went in
  // between.
  EXPECT_EQ(marks({.tool = Tool::arrow, .points = {{0, 0}, {99, 99}, {0, 0}}}).at(0).kind, Mark::Kind::dot);
}

}  // namespace
}  // namespace zelto::features
