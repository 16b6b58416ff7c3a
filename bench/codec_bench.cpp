// What a screen of 1920 by 1080 costs on its way through the codecs. The column CPU counts all threads.
#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include "media/change_detector.hpp"
#include "media/color_picture.hpp"
#include "media/decoder_software.hpp"
#include "media/encoder_pictures_test.hpp"
#include "media/encoder_software.hpp"

using namespace zelto::media;

namespace {

constexpr std::size_t width = 1920, height = 1080;
constexpr zelto::platform::EncoderSettings settings{width, height, 60, 8'000'000};

using Draw = SharedFrame (*)(std::size_t number);

SharedFrame still_screen(std::size_t) {
  return test_pictures::text(width, height);
}

SharedFrame typed_line(std::size_t number) {
  // With width / 8 = 240 the last argument starts at 9600 and grows by one for each picture.
  return test_pictures::text(width, height, 0, 40 * (width / 8) + number);
}

SharedFrame scrolling_window(std::size_t number) {
  return test_pictures::draw(width, height, [=](std::size_t x, std::size_t y) {
    // The letters move up by 24 rows from one picture to the next. Outside the window the colour
    // stays the same, so changes are confined to rows 120 to 919.
    const bool in_window = x >= 300 && x < 1500 && y >= 120 && y < 920;
    return in_window ? test_pictures::letter_pixel(x, y + 24 * number) : test_pictures::Bgr{120, 90, 40};
  });
}

SharedFrame full_screen_video(std::size_t number) {
  return test_pictures::video(width, height, number);
}

/// A scene that can go on for ever: forwards, then backwards.
class Scene {
public:
  explicit Scene(Draw draw) {
    // The twelve pictures are drawn in advance, so that drawing them is not part of the time that
    // the benchmarks take.
    for (std::size_t i = 0; i < 12; ++i) frames_.push_back(draw(i));
  }
  const SharedFrame& next() {
    // A cycle has 22 turns: turns 0 to 11 show pictures 0 to 11, turns 12 to 21 show 10 down to 1,
    // and turn 22 shows 0 again. Neither end is shown twice in a row, so each step leads to a
    // neighbouring picture. It takes at least two pictures, as one would make the divisor zero.
    const std::size_t at = turn_++ % (2 * frames_.size() - 2);
    return frames_[at < frames_.size() ? at : 2 * frames_.size() - 2 - at];
  }

private:
  std::vector<SharedFrame> frames_;
  std::size_t turn_ = 0;
};

void change_detection(benchmark::State& state, Draw draw) {
  Scene scene(draw);
  DamageTracker tracker;
  for (auto _ : state) benchmark::DoNotOptimize(tracker.frame_changed_since_last(scene.next()));
}

/// With change detection, since that tells what to convert.
void conversion(benchmark::State& state, Draw draw) {
  Scene scene(draw);
  DamageTracker tracker;
  // Kept across the iterations, since draw() is told only what changed since the frame before.
  YuvPicture<i420> picture(width, height);
  for (auto _ : state) {
    const SharedFrame& frame = scene.next();
    picture.draw(*frame, tracker.frame_changed_since_last(frame));
    benchmark::DoNotOptimize(picture.bytes().data());
  }
}

/// A screen of another size than the pictures that are sent, with some changed rows in its middle.
void scaling(benchmark::State& state, std::size_t screen_width, std::size_t screen_height, std::size_t changed_rows) {
  const SharedFrame screen = test_pictures::text(screen_width, screen_height);
  // Centres the changed rows: 20 of 1440 become the range from 710 to 730, and a full height
  // begins at 0. The number of changed rows must not exceed the screen's height, because the
  // subtraction is unsigned.
  const std::size_t first = (screen_height - changed_rows) / 2;
  YuvPicture<i420> picture(width, height);
  for (auto _ : state) {
    picture.draw(*screen, {first, first + changed_rows});
    benchmark::DoNotOptimize(picture.bytes().data());
  }
}
BENCHMARK_CAPTURE(scaling, 20_rows_of_2560x1440, 2560, 1440, 20)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(scaling, 20_rows_of_3840x2160, 3840, 2160, 20)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(scaling, all_of_2560x1440, 2560, 1440, 1440)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(scaling, all_of_3840x2160, 3840, 2160, 2160)->Unit(benchmark::kMillisecond);

/// Everything from the picture to its validated unit.
void encode(benchmark::State& state, Draw draw) {
  Scene scene(draw);
  // One picture goes through the encoder before the loop, so that the start of the stream counts
  // neither in the time nor in unit_bytes.
  auto encoder = open_software_encoder(settings);
  (void)encoder->encode_software_frame(scene.next(), 0, PictureKind::usual);
  std::uint64_t now_us = 0;
  std::size_t bytes = 0;
  for (auto _ : state) {
    const auto encoded = encoder->encode_software_frame(scene.next(), now_us += 33'333, PictureKind::usual);
    // A picture may produce no unit. It still counts as an iteration, so unit_bytes is the average
    // over the pictures offered, not over the units made.
    if (encoded && *encoded) bytes += (*encoded)->annexb.size();
  }
  state.counters["unit_bytes"] = benchmark::Counter(static_cast<double>(bytes), benchmark::Counter::kAvgIterations);
}

/// A still screen sends nothing but the keyframes that somebody asks for, so there it is these that are decoded.
void decode(benchmark::State& state, Draw draw) {
  Scene scene(draw);
  auto encoder = open_software_encoder(settings);
  auto decoder = open_software_decoder({width, height});
  std::vector<zelto::SecretBytes> units;
  // Unit 0 opens the stream, and units 1 to 22 follow the scene through one full cycle, so unit 22
  // shows picture 0 again.
  for (std::uint64_t i = 0; units.size() < 23; ++i) {
    // The still screen asks for a keyframe each time, as usual pictures would leave nothing to
    // store and decode.
    auto encoded = encoder->encode_software_frame(
        scene.next(), i * 33'333, i == 0 || draw == still_screen ? PictureKind::keyframe : PictureKind::usual);
    units.push_back(std::move((*encoded)->annexb));
  }
  (void)decoder->decode_software_access_unit(units[0]);
  std::size_t turn = 0;
  for (auto _ : state) {
    // Back to the beginning; its keyframe would weigh too much in so short a stream.
    if (turn % 22 == 0 && turn != 0) {
      state.PauseTiming();
      (void)decoder->decode_software_access_unit(units[0]);
      state.ResumeTiming();
    }
    // Runs through units 1 to 22 in order: turn 21 takes unit 22, and turn 22 takes unit 1 again,
    // after the decoder has been set back above.
    benchmark::DoNotOptimize(decoder->decode_software_access_unit(units[1 + turn++ % 22]));
  }
}

// Runs during static initialisation, so the benchmarks are registered before main() looks for
// them. Each of the 4 steps meets each of the 4 scenes, which makes 16 names such as
// encode/typed_line. The value 0 merely gives the initialiser something to return.
const int registered = [] {
  const std::pair<const char*, Draw> scenes[] = {{"still_screen", still_screen},
                                                 {"typed_line", typed_line},
                                                 {"scrolling_window", scrolling_window},
                                                 {"full_screen_video", full_screen_video}};
  const std::pair<const char*, void (*)(benchmark::State&, Draw)> steps[] = {
      {"change_detection", change_detection}, {"conversion", conversion}, {"encode", encode}, {"decode", decode}};
  for (const auto& [step_name, step] : steps) {
    for (const auto& [scene_name, draw] : scenes) {
      benchmark::RegisterBenchmark(fmt::format("{}/{}", step_name, scene_name).c_str(), step, draw)
          ->Unit(benchmark::kMillisecond)
          ->MeasureProcessCPUTime()
          ->UseRealTime();
    }
  }
  return 0;
}();

}  // namespace

BENCHMARK_MAIN();
