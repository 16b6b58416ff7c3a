/*
 * Tests the decoder on two paths: OpenH264 with units made by the software encoder, and a scripted
 * graphics card that returns prepared pictures. Tests that name no card use the platform's default
 * codecs and expect these to have no hardware decoder. Together they cover the opening limits, the
 * fallback message, changes of stream, refused and damaged units, and the checks on a card's
 * picture layout.
 */
#include "media/decoder.hpp"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <deque>

#include "media/encoder_pictures_test.hpp"
#include "media/encoder_software.hpp"

namespace zelto::media {
namespace {

using platform::DevicePicture;
using platform::Failure;
using platform::Result;

// Gives one unit per frame, in order. Results are dereferenced unchecked, so the list must not be
// empty and the encoder must return a unit for each frame. The first frame sets the size for all.
std::vector<SecretBytes> encode(const std::vector<SharedFrame>& frames) {
  auto encoder = open_software_encoder({frames[0]->width, frames[0]->height, 30, 4'000'000});
  std::vector<SecretBytes> units;
  for (std::size_t i = 0; i < frames.size(); ++i) {
    units.push_back((*encoder->encode_software_frame(frames[i], i * 33'333, PictureKind::usual))->annexb);
  }
  return units;
}

TEST(H264Decoder, OpensWithinItsLimits) {
  struct Case {
    PictureLimit limit;
    bool opens;
  };
  // 8192 by 4320 meets the pixel limit exactly, and one more row breaks it. 8 by 8 passes the
  // general minimum of 2 but not the software decoder's 16. 8193 by 16 has few pixels, so it is
  // the side limit that refuses it.
  for (const auto& [limit, opens] : {Case{{8192, 4320}, true}, Case{{8192, 4321}, false}, Case{{1, 100}, false},
                                     Case{{8, 8}, false}, Case{{16, 16}, true}, Case{{8193, 16}, false}}) {
    SCOPED_TRACE(fmt::format("{}x{}", limit.width, limit.height));
    const auto decoder = open_h264_decoder(limit);
    EXPECT_EQ(opens, decoder.has_value());
    if (!decoder) EXPECT_EQ(DecoderError::dimensions_exceed_limit, decoder.error());
  }
}

TEST(H264Decoder, SaysWhyItDecodesInSoftware) {
  testing::internal::CaptureStderr();
  EXPECT_FALSE(open_h264_decoder({1920, 1080})->is_hardware());
  EXPECT_EQ("MF H.264 decoder unavailable (0x887A0002); falling back to OpenH264\n",
            testing::internal::GetCapturedStderr());
  // The answer is kept for the whole process, so this would fail if an earlier test in it had
  // asked first with a scripted card.
  EXPECT_FALSE(hardware_decoder_available());
}

TEST(H264Decoder, OpensAlsoWhenItCannotSayWhy) {
  // In a process of its own, since what it does to the standard error stream stays.
  const auto opens_on_full_disk = [] {
    // Writes to /dev/full fail for lack of space. Without buffering the failure happens inside the
    // call under test, not at exit.
    if (std::freopen("/dev/full", "w", stderr) == nullptr || std::setvbuf(stderr, nullptr, _IONBF, 0) != 0)
      return false;
    return open_h264_decoder({1920, 1080}).has_value();
  };
  EXPECT_EXIT(std::exit(opens_on_full_disk() ? 0 : 1), testing::ExitedWithCode(0), "");
}

TEST(H264Decoder, FollowsTheStreamFromItsFirstKeyframe) {
  const auto small = encode({test_pictures::text(320, 240), test_pictures::text(320, 240, 3)});
  const auto large = encode({test_pictures::video(640, 360, 0), test_pictures::video(640, 360, 1)});
  // The limit covers both streams, so one decoder can move between them.
  auto decoder = open_h264_decoder({640, 480});
  // An error fails the test, while a unit that completes no picture is reported as 0 by 0.
  const auto size_after = [&](BytesView unit) -> std::pair<std::uint64_t, std::uint64_t> {
    const auto decoded = decoder->decode_h264_access_unit(unit, 0);
    EXPECT_TRUE(decoded);
    return decoded && *decoded ? std::pair{(*decoded)->width, (*decoded)->height}
                               : std::pair<std::uint64_t, std::uint64_t>();
  };
  using Size = std::pair<std::uint64_t, std::uint64_t>;
  // The second unit depends on the first and is no keyframe, so it shows nothing yet; the same
  // unit gives a picture two lines below.
  EXPECT_EQ(Size(0, 0), size_after(small[1]));
  EXPECT_EQ(Size(320, 240), size_after(small[0]));
  EXPECT_EQ(Size(320, 240), size_after(small[1]));
  // A keyframe with new parameter sets changes the size without reopening, and the last check goes
  // back the same way.
  EXPECT_EQ(Size(640, 360), size_after(large[0]));
  EXPECT_EQ(Size(640, 360), size_after(large[1]));
  EXPECT_EQ(Size(320, 240), size_after(small[0]));
}

TEST(H264Decoder, RefusesWhatItWasNotOpenedFor) {
  const auto units = encode({test_pictures::text(320, 240)});
  SecretBytes high_profile = units[0];
  // After a four-byte start code and the unit's header byte, byte 5 is the profile of the
  // parameter set; 100 means High, which the software decoder refuses.
  high_profile[5] = 100;
  struct Case {
    const char* name;
    PictureLimit limit;
    SecretBytes unit;
    DecoderError error;
  };
  // 320 by 240 is 20 by 15 blocks. A limit of 304 allows 19 across and 224 allows 14 down, so each
  // of the first two cases is one block short. The oversized unit is one byte longer than 8 MiB.
  const Case cases[] = {
      {"too wide", {304, 240}, units[0], DecoderError::dimensions_exceed_limit},
      {"too high", {320, 224}, units[0], DecoderError::dimensions_exceed_limit},
      {"High profile", {320, 240}, high_profile, DecoderError::invalid_access_unit},
      {"empty", {320, 240}, {}, DecoderError::invalid_access_unit},
      {"not H.264", {320, 240}, {1, 2, 3, 4, 5}, DecoderError::invalid_access_unit},
      {"oversized", {320, 240}, SecretBytes(8'388'609, 0), DecoderError::invalid_access_unit},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    // Each case gets a fresh decoder, so no parameter sets remain from the case before.
    const auto decoded = open_h264_decoder(c.limit)->decode_h264_access_unit(c.unit, 0);
    ASSERT_FALSE(decoded);
    EXPECT_EQ(c.error, decoded.error());
  }
}

TEST(H264Decoder, SurvivesDamagedUnits) {
  const auto page = test_pictures::text(320, 240, 3);
  const auto units = encode({test_pictures::text(320, 240), page});
  // The fixed seed makes the damage the same on every run.
  std::minstd_rand random(7);
  auto decoder = open_h264_decoder({320, 240});
  // The remainders mix the kinds of damage: round 3 takes the second unit, cuts it and overwrites
  // up to three bytes, while round 4 passes the first unit whole.
  for (int i = 0; i < 300; ++i) {
    SecretBytes damaged = units[static_cast<std::size_t>(i % 2)];
    // At least one byte stays, which the remainder by the size below needs.
    if (i % 3 == 0) damaged.resize(1 + random() % damaged.size());
    for (int byte = 0; byte < i % 4; ++byte) damaged[random() % damaged.size()] = static_cast<std::uint8_t>(random());
    (void)decoder->decode_h264_access_unit(damaged, 0);
  }
  // A sound stream is shown again, by this decoder or by a fresh one.
  for (const SecretBytes& unit : units) (void)decoder->decode_h264_access_unit(unit, 0);
  (void)decoder->decode_h264_access_unit(units[0], 0);
  const auto decoded = decoder->decode_h264_access_unit(units[1], 0);
  ASSERT_TRUE(decoded && *decoded);
  // The second picture builds on the first, so a close match shows that the reference was restored
  // too.
  EXPECT_GE(test_pictures::psnr(*page, **decoded), 28);
}

/// A graphics card that has these pictures ready, whatever it is given.
class ScriptedDecoding : public platform::HardwareCodecs {
public:
  std::deque<DevicePicture> pictures;
  int submitted = 0;

  Result<std::unique_ptr<platform::EncoderDevice>> open_encoder(const platform::EncoderSettings&) override {
    return tl::unexpected(Failure::not_found());
  }
  Result<std::unique_ptr<platform::DecoderDevice>> open_decoder() override { return std::make_unique<Device>(*this); }

private:
  struct Device : platform::DecoderDevice {
    // Only a reference to the script is kept, so the card must outlive the decoder opened from it.
    explicit Device(ScriptedDecoding& script) : script(script) {}
    Result<void> submit(BytesView, Duration) override {
      ++script.submitted;
      return {};
    }
    Result<std::optional<DevicePicture>> next_picture() override {
      if (script.pictures.empty()) return std::nullopt;
      const DevicePicture picture = script.pictures.front();
      script.pictures.pop_front();
      return picture;
    }
    ScriptedDecoding& script;
  };
};

TEST(H264Decoder, ReadsPicturesFromTheGraphicsCard) {
  // 0x65 marks an IDR slice and 0x41 another slice; the two also differ in the length of their
  // start codes.
  const Bytes idr = {0, 0, 0, 1, 0x65, 7}, slice = {0, 0, 1, 0x41, 7};
  ScriptedDecoding card;
  auto decoder = open_h264_decoder({64, 64}, card);
  EXPECT_TRUE(decoder->is_hardware());
  // Before the first IDR slice the unit succeeds without a picture and does not reach the card.
  EXPECT_FALSE(*decoder->decode_h264_access_unit(slice, 0));
  EXPECT_EQ(0, card.submitted);
  EXPECT_FALSE(*decoder->decode_h264_access_unit(idr, 0));
  EXPECT_EQ(1, card.submitted);

  // 20 by 10 white pixels, then six more rows that only fill up a block, then the chroma.
  Bytes memory(32 * 16, 0);
  // Luma 235 with chroma 128 is white in video range. The six filling rows stay 0, so reading them
  // as picture would spoil the expected 255s.
  std::fill_n(memory.begin(), 32 * 10, 235);
  memory.resize(32 * 16 + 32 * 5, 128);
  const DevicePicture white{memory, 20, 10, 32, 32 * 16};

  struct Case {
    const char* name;
    DevicePicture picture;
    std::optional<DecoderError> error;
  };
  // The memory has 672 bytes. Chroma at 513 leaves 159, only four rows of 32 where five are
  // needed; chroma at 288 starts before the luma ends at 320; a stride of 18 is shorter than a row
  // of 20. The width of 66 is refused by the limit of 64 before the layout is looked at.
  const Case cases[] = {
      {"padded picture", white, std::nullopt},
      {"chroma beyond the memory", {memory, 20, 10, 32, 32 * 16 + 1}, DecoderError::decode_failed},
      {"chroma inside the luma", {memory, 20, 10, 32, 32 * 9}, DecoderError::decode_failed},
      {"rows that overlap", {memory, 20, 10, 18, 32 * 16}, DecoderError::decode_failed},
      {"above the limit", {memory, 66, 2, 66, 132}, DecoderError::dimensions_exceed_limit},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    card.pictures = {c.picture};
    // The same decoder takes all cases, so an error must not spoil the next call.
    const auto decoded = decoder->decode_h264_access_unit(slice, 0);
    ASSERT_EQ(!c.error, decoded.has_value());
    if (c.error) {
      EXPECT_EQ(*c.error, decoded.error());
    } else {
      EXPECT_EQ(Pixels(4 * 20 * 10, 255), (*decoded)->pixels);
    }
  }

  // Only the newest picture is shown, and one unit does not keep the viewer for ever.
  card.pictures.assign(9, white);
  EXPECT_TRUE(*decoder->decode_h264_access_unit(slice, 0));
  // Eight of the nine pictures are taken by one call, and the last waits for the next unit.
  EXPECT_EQ(1u, card.pictures.size());
}

}  // namespace
}  // namespace zelto::media
