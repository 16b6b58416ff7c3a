/*
 * Drives the H.264 encoder with drawn pictures and judges what it sends by size, keyframe flag and
 * likeness after decoding. Within a test, one encoder usually takes a run of frames, and a decoder
 * must get the units in the same order, because pictures between keyframes build on earlier ones.
 * An encoded result has three outcomes: an error, success with nothing to send, or a unit. The
 * last test hands its whole stream to the ffmpeg program, which must be installed.
 */
#include "media/encoder.hpp"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "media/decoder.hpp"
#include "media/encoder_pictures_test.hpp"
#include "media/h264_access_unit.hpp"

namespace zelto::media {
namespace {

// About a thirtieth of a second, rounded down: picture 3 gets the time 99'999.
constexpr std::uint64_t picture_time_us = 33'333;
constexpr PictureLimit viewer_limit{8192, 4320};

/// What a viewer sees of the frames.
std::vector<BgraFrame> round_trip(const EncoderSettings& settings, const std::vector<SharedFrame>& frames) {
  auto encoder = open_h264_encoder(settings);
  auto decoder = open_h264_decoder(viewer_limit);
  std::vector<BgraFrame> pictures;
  for (std::size_t i = 0; i < frames.size(); ++i) {
    const auto encoded = encoder->encode_bgra_frame(frames[i], i * picture_time_us, PictureKind::usual);
    // An error and an unchanged picture both leave a gap, which the caller notices as fewer
    // pictures than frames.
    if (!encoded || !*encoded) continue;
    auto decoded = decoder->decode_h264_access_unit((*encoded)->annexb, i * picture_time_us);
    if (decoded && *decoded) pictures.push_back(std::move(**decoded));
  }
  return pictures;
}

// Compares only the last picture of each case, so earlier frames serve to put the encoder and
// decoder into the state that the case is about.
TEST(H264Encoder, ShowsTheViewerNearlyTheSamePicture) {
  using test_pictures::text, test_pictures::video;
  struct Case {
    const char* name;
    EncoderSettings settings;
    std::vector<SharedFrame> frames;
    SharedFrame expected;  // the last picture, at the encoder's size
    // In decibels, where more is closer: by the usual formula, 30 on 8-bit values means a mean
    // squared error of about 65.
    double least_psnr;
  };
  // H.264 codes blocks of 16 by 16 pixels, and 374 by 98 is 23 blocks and 6 pixels wide, 6 blocks
  // and 2 pixels high. The odd screen goes in at 641 by 481 and is compared at 640 by 480.
  const Case cases[] = {
      {"scrolled text", {1280, 720, 30, 8'000'000}, {text(1280, 720), text(1280, 720, 9)}, text(1280, 720, 9), 31},
      {"text that stays",
       {640, 480, 30, 4'000'000},
       {text(640, 480), text(640, 480, 0, 900), text(640, 480, 0, 901)},
       text(640, 480, 0, 901),
       36},
      {"video",
       {1280, 720, 30, 8'000'000},
       {video(1280, 720, 0), video(1280, 720, 1), video(1280, 720, 2)},
       video(1280, 720, 2),
       34},
      {"no multiple of a block", {374, 98, 30, 2'000'000}, {video(374, 98, 0)}, video(374, 98, 0), 36},
      {"odd screen", {640, 480, 30, 4'000'000}, {video(641, 481, 0)}, video(640, 480, 0), 30},
      {"gaps between rows",
       {160, 96, 30, 2'000'000},
       {test_pictures::draw(
           160, 96, [](auto x, auto y) { return test_pictures::Bgr{int(x), int(y), 90}; }, 20)},
       test_pictures::draw(160, 96, [](auto x, auto y) { return test_pictures::Bgr{int(x), int(y), 90}; }),
       34},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    const auto pictures = round_trip(c.settings, c.frames);
    // Has to come before back(), which needs at least one picture; a lost frame ends the whole
    // test here.
    ASSERT_EQ(c.frames.size(), pictures.size());
    EXPECT_GE(test_pictures::psnr(*c.expected, pictures.back()), c.least_psnr);
  }
}

TEST(H264Encoder, SendsOnlyWhatIsNewOrAskedFor) {
  auto encoder = open_h264_encoder({320, 240, 60, 1'000'000});
  // The copy is drawn separately, so leaving it out takes a comparison of the pixels and not just
  // of the pointers.
  const auto page = test_pictures::text(320, 240), page_copy = test_pictures::text(320, 240);
  const auto scrolled = test_pictures::text(320, 240, 5);
  struct Step {
    const char* name;
    SharedFrame frame;
    PictureKind kind;
    bool sent;
    bool keyframe;
  };
  using enum PictureKind;
  // The order matters: what a step expects depends on the frame shown before it. The page at the
  // end counts as a change only because the scrolled one was sent in between.
  const Step steps[] = {
      {"the first picture", page, usual, true, true},
      {"the same again", page, usual, false, false},
      {"one that looks alike", page_copy, usual, false, false},
      {"a change", scrolled, usual, true, false},
      {"a request without a change", scrolled, keyframe, true, true},
      {"nothing more", scrolled, usual, false, false},
      {"a change back", page, usual, true, false},
  };
  for (std::size_t i = 0; i < std::size(steps); ++i) {
    const Step& step = steps[i];
    SCOPED_TRACE(step.name);
    const auto encoded = encoder->encode_bgra_frame(step.frame, i * picture_time_us, step.kind);
    ASSERT_TRUE(encoded);
    ASSERT_EQ(step.sent, encoded->has_value());
    if (!step.sent) continue;
    EXPECT_EQ(step.keyframe, (*encoded)->keyframe);
    // Looks into the bytes as well as at the flag: starts_stream() wants a keyframe slice and both
    // parameter sets, so a viewer can join at each keyframe.
    EXPECT_EQ(step.keyframe, h264_annexb_to_avcc((*encoded)->annexb)->starts_stream());
  }
}

TEST(H264Encoder, OpensWithinItsLimits) {
  struct Case {
    EncoderSettings settings;
    bool opens;
  };
  // The two cases that open lie at the low and the high end. Each of the others goes wrong in one
  // number, such as 61 pictures a second where 60 opens, or an odd width or height.
  const Case cases[] = {
      {{16, 16, 1, 1}, true},
      {{7680, 4320, 60, 24'000'000}, true},
      {{8192, 4320, 30, 1'000'000}, false},
      {{14, 16, 30, 1'000'000}, false},
      {{641, 480, 30, 1'000'000}, false},
      {{640, 481, 30, 1'000'000}, false},
      {{640, 480, 0, 1'000'000}, false},
      {{640, 480, 61, 1'000'000}, false},
      {{640, 480, 30, 0}, false},
      {{640, 480, 30, 24'000'001}, false},
  };
  for (const auto& [settings, opens] : cases) {
    SCOPED_TRACE(fmt::format("{}x{} {} {}", settings.width, settings.height, settings.frame_rate, settings.bit_rate));
    const auto encoder = open_h264_encoder(settings);
    EXPECT_EQ(opens, encoder.has_value());
    if (!encoder) EXPECT_EQ(EncoderError::invalid_parameters, encoder.error());
  }

  // The software encoder stops at 3840 by 2160, which only shows once there is a picture.
  auto encoder = open_h264_encoder({4096, 2160, 30, 1'000'000});
  EXPECT_EQ(EncoderError::failed,
            encoder->encode_bgra_frame(test_pictures::text(64, 64), 0, PictureKind::usual).error());
}

// The settings say 60 pictures a second in each round while the timestamps run at 10, 25 or 60, so
// the encoder can only hit the bit rate by following the timestamps.
TEST(H264Encoder, KeepsTheBitRateAtAnyPictureRate) {
  constexpr std::uint32_t bit_rate = 600'000;
  for (const std::uint64_t pictures_per_second : {10, 25, 60}) {
    SCOPED_TRACE(pictures_per_second);
    auto encoder = open_h264_encoder({640, 480, 60, bit_rate});
    std::size_t bytes = 0;
    // The first 20 pictures, with the costly keyframe among them, are not counted.
    constexpr std::size_t settling = 20, measured = 60;
    for (std::size_t i = 0; i < settling + measured; ++i) {
      // Multiplying before dividing keeps rounding errors from adding up: at 60 a second, picture
      // 1 is at 16'666 and picture 3 at exactly 50'000.
      const auto encoded = encoder->encode_bgra_frame(test_pictures::video(640, 480, i),
                                                      i * 1'000'000 / pictures_per_second, PictureKind::usual);
      if (i >= settling) bytes += (*encoded)->annexb.size();
    }
    // Bits per second of the measured part: at 10 pictures a second, 60 pictures last 6 seconds,
    // so 450'000 bytes make 600'000.
    const double sent = 8.0 * static_cast<double>(bytes * pictures_per_second) / measured;
    // Accepts roughly 480'000 to 720'000 bits a second.
    EXPECT_NEAR(1, sent / bit_rate, 0.2);
  }
}

TEST(H264Encoder, FollowsANewBitRateWithoutAKeyframe) {
  for (const bool saves_bits : {false, true}) {
    SCOPED_TRACE(saves_bits);
    EncoderSettings settings{320, 240, 60, 2'000'000, false, saves_bits};
    auto encoder = open_h264_encoder(settings);
    std::size_t number = 0;
    // Counts the last 30 of 90 pictures, which leaves the rate control 60 to settle. The picture
    // number runs on across calls, so time never jumps back and only the very first picture may be
    // a keyframe.
    const auto bytes_at = [&](std::uint32_t bit_rate) {
      settings.bit_rate = bit_rate;
      encoder->adapt(settings);
      std::size_t bytes = 0;
      for (int i = 0; i < 90; ++i, ++number) {
        const auto encoded = encoder->encode_bgra_frame(test_pictures::video(320, 240, number),
                                                        number * picture_time_us, PictureKind::usual);
        EXPECT_EQ((*encoded)->keyframe, number == 0);
        if (i >= 60) bytes += (*encoded)->annexb.size();
      }
      return bytes;
    };
    // The initializers run from left to right, so the rate drops to a twentieth and then returns.
    const std::size_t at_first = bytes_at(2'000'000), lower = bytes_at(100'000), higher = bytes_at(2'000'000);
    EXPECT_LT(2 * lower, at_first);
    EXPECT_LT(2 * lower, higher);
  }
}

TEST(H264Encoder, TakesANewSizeAndKeepsTheOldOneWhenItCannot) {
  auto encoder = open_h264_encoder({320, 240, 60, 1'000'000});
  auto decoder = open_h264_decoder(viewer_limit);
  // The frame stays 320 by 240, so the decoded width shows the encoder's setting. The width also
  // shifts the text, which makes each frame new: an unchanged one would yield no unit to decode.
  const auto width_shown = [&](std::uint64_t width) {
    encoder->adapt({width, 240, 60, 1'000'000});
    const auto encoded = encoder->encode_bgra_frame(test_pictures::text(320, 240, width), 0, PictureKind::usual);
    return (*decoder->decode_h264_access_unit((*encoded)->annexb, 0))->width;
  };
  EXPECT_EQ(width_shown(320), 320u);
  EXPECT_EQ(width_shown(160), 160u);
  // An odd width is refused, and the encoder goes on at 160.
  EXPECT_EQ(width_shown(161), 160u);
}

TEST(H264Encoder, RefinesWhatStandsStill) {
  constexpr std::size_t width = 640, height = 480;
  const auto page = test_pictures::text(width, height);
  for (const bool saves_bits : {false, true}) {
    SCOPED_TRACE(saves_bits);
    auto encoder = open_h264_encoder({width, height, 60, 300'000, false, saves_bits});
    auto decoder = open_h264_decoder(viewer_limit);
    double likeness = 0;
    // Decodes each picture, even those whose likeness nobody reads, because the decoder needs them
    // for the next.
    const auto show = [&](const SharedFrame& frame, std::uint64_t number, PictureKind kind) {
      const auto encoded = encoder->encode_bgra_frame(frame, number * picture_time_us, kind);
      likeness = test_pictures::psnr(*frame, **decoder->decode_h264_access_unit((*encoded)->annexb, number));
      return (*encoded)->keyframe;
    };
    // Scrolls from 30 down to 1 at a tight bit rate, so that the page, which is at 0, follows as
    // one more step of the same movement and arrives coarse.
    for (std::uint64_t i = 0; i < 30; ++i) show(test_pictures::text(width, height, 30 - i), i, PictureKind::usual);
    show(page, 30, PictureKind::usual);
    const double before = likeness;
    // The same page sent as usual would yield nothing; the refinement has to yield a picture, and
    // without starting over with a keyframe.
    EXPECT_FALSE(show(page, 31, PictureKind::refinement));
    // Three decibels more means that the mean squared error has halved.
    EXPECT_GT(likeness, before + 3);
  }
}

TEST(H264Encoder, SavesBitsOfTextThatScrolls) {
  constexpr std::size_t width = 1280, height = 720;
  const auto bytes_of = [&](bool saves_bits) {
    auto encoder = open_h264_encoder({width, height, 60, 1'000'000, false, saves_bits});
    std::pair<std::size_t, std::size_t> bytes;  // of the keyframe and of the others
    for (std::uint64_t i = 0; i < 20; ++i) {
      const auto encoded = encoder->encode_bgra_frame(test_pictures::text(width, height, 30 * i), i * picture_time_us,
                                                      i == 0 ? PictureKind::small_keyframe : PictureKind::usual);
      (i == 0 ? bytes.first : bytes.second) += (*encoded)->annexb.size();
    }
    return bytes;
  };
  const auto saved = bytes_of(true), usual = bytes_of(false);
  // At 1'000'000 bits a second, 50'000 bytes take 0.4 seconds.
  EXPECT_LT(saved.first, 50'000u);
  // The 19 later pictures together must cost less than a third of what they cost without saving.
  EXPECT_LT(3 * saved.second, usual.second);
}

TEST(H264Encoder, KeepsAChangeOfTheWholeScreenShort) {
  constexpr std::size_t width = 1920, height = 1080;
  constexpr std::uint32_t bit_rate = 1'000'000;
  auto encoder = open_h264_encoder({width, height, 60, bit_rate, false, true});
  auto decoder = open_h264_decoder(viewer_limit);
  struct Shown {
    std::size_t bytes;
    bool keyframe;
    double likeness;
  };
  std::uint64_t time_us = 0;
  const auto show = [&](const SharedFrame& frame, PictureKind kind = PictureKind::usual) {
    // Pictures come five a second, far below the 60 of the settings.
    time_us += 200'000;
    const auto encoded = encoder->encode_bgra_frame(frame, time_us, kind);
    const auto decoded = decoder->decode_h264_access_unit((*encoded)->annexb, time_us);
    return Shown{(*encoded)->annexb.size(), (*encoded)->keyframe, test_pictures::psnr(*frame, **decoded)};
  };
  // While little happens, pictures become fine.
  for (std::size_t letters = 0; letters < 12; ++letters) show(test_pictures::text(width, height, 0, letters));
  const auto page = test_pictures::text(width, height);
  const Shown changed = show(page);
  // The bound is 125'000 bytes.
  EXPECT_LT(changed.bytes, bit_rate / 8) << "a second on the way";
  // The first picture of the new page may be coarse, since the refinement after it has to pass 30.
  EXPECT_GT(changed.likeness, 12);
  const Shown refined = show(page, PictureKind::refinement);
  EXPECT_FALSE(refined.keyframe);
  EXPECT_GT(refined.likeness, 30) << "the viewer goes on from the same picture as the encoder";
}

/// A stream in a file, and what an independent decoder makes of it.
class Player {
public:
  // Does all the work at once: writes the stream, waits for ffmpeg and keeps its status. The
  // random number keeps the folders of separate runs apart.
  explicit Player(const SecretBytes& stream)
      : folder_(std::filesystem::path(testing::TempDir()) / fmt::format("zelto-stream-{}", std::random_device()())) {
    std::filesystem::create_directory(folder_);
    // The temporary closes the file at the end of this statement, so the stream is complete before
    // ffmpeg opens it.
    std::ofstream(folder_ / "screen.h264", std::ios::binary)
        .write(reinterpret_cast<const char*>(stream.data()), static_cast<long>(stream.size()));
    const std::string folder = folder_.string();
    // Passthrough keeps ffmpeg from dropping or doubling pictures to even out the rate, which the
    // caller's count relies on. Warnings are logged too, so an empty complaints file means more
    // than a good status.
    status_ = std::system(fmt::format("ffmpeg -nostdin -v warning -i '{0}/screen.h264' -fps_mode passthrough "
                                      "-f rawvideo -pix_fmt bgra '{0}/pictures' 2>'{0}/complaints'",
                                      folder)
                              .c_str());
  }
  // The output goes with the folder, so it has to be read while the player lives.
  ~Player() { std::filesystem::remove_all(folder_); }

  int status() const { return status_; }
  std::string complaints() const { return read("complaints"); }
  std::string pictures() const { return read("pictures"); }

private:
  std::string read(const char* name) const {
    std::ifstream file(folder_ / name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  std::filesystem::path folder_;
  int status_ = 0;
};

TEST(H264Encoder, MakesStreamsThatOtherPlayersShow) {
  constexpr std::size_t width = 854, height = 480, count = 40;
  auto encoder = open_h264_encoder({width, height, 60, 6'000'000});
  SecretBytes stream;
  SharedFrame last;
  for (std::size_t i = 0; i < count; ++i) {
    // Mixes scrolling text, a requested keyframe at picture 10 and video from picture 20 on, so
    // one stream holds each kind of transition.
    last = i < 20 ? test_pictures::text(width, height, i * 7) : test_pictures::video(width, height, i);
    const auto encoded =
        encoder->encode_bgra_frame(last, i * picture_time_us, i == 10 ? PictureKind::keyframe : PictureKind::usual);
    ASSERT_TRUE(encoded && *encoded);
    stream.insert(stream.end(), (*encoded)->annexb.begin(), (*encoded)->annexb.end());
  }

  const Player player(stream);
  EXPECT_EQ(0, player.status());
  EXPECT_EQ("", player.complaints());
  const std::string pictures = player.pictures();
  // Four bytes for each pixel, 1'639'680 in all; a decoder that ignored the cropping of 854 to
  // whole blocks would give another size.
  constexpr std::size_t picture_size = 4 * width * height;
  ASSERT_EQ(count * picture_size, pictures.size());
  // The pictures lie one after another without headers, so the last one is the tail.
  const Pixels pixels(pictures.end() - picture_size, pictures.end());
  EXPECT_GE(test_pictures::psnr(*last, *new_bgra_frame(width, height, 4 * width, pixels)), 35);
}

}  // namespace
}  // namespace zelto::media
