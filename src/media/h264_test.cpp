/*
 * Tests the two steps from an encoder's output to a picture size: h264_annexb_to_avcc splits an
 * access unit and exposes its parameter sets, and read_h264_sps decodes one of them. The first two
 * tests feed handmade access units to the splitter, the third runs both steps on what the software
 * encoder produces, and the last two give parameter sets directly to the reader. Tests share only
 * helper functions, so they can run in any order.
 */
#include <gtest/gtest.h>

#include "media/encoder_pictures_test.hpp"
#include "media/encoder_software.hpp"
#include "media/h264_access_unit.hpp"
#include "media/h264_sps.hpp"

namespace zelto::media {
namespace {

Bytes repeated(const Bytes& piece, std::size_t count) {
  Bytes all;
  for (std::size_t i = 0; i < count; ++i) append(all, piece);
  return all;
}

TEST(H264AccessUnit, SplitsWhatRecordingsStore) {
  // The parameter sets are views into the input, at offsets 4 and 10, and do not appear in the
  // AVCC bytes. The other two units stay, each behind a length of 4 bytes. The second parameter
  // set has 2 bytes, not 3: the zero after it belongs to the long start code that follows.
  const Bytes input = {0, 0, 0, 1, 0x67, 66, 1, 0, 0, 1, 0x68, 9, 0, 0, 0, 1, 0x09, 16, 0, 0, 1, 0x65, 7, 8, 9};
  const auto unit = h264_annexb_to_avcc(input);
  ASSERT_TRUE(unit);
  EXPECT_EQ(SecretBytes({0, 0, 0, 2, 0x09, 16, 0, 0, 0, 4, 0x65, 7, 8, 9}), unit->avcc);
  EXPECT_EQ(input.data() + 4, unit->sps.data());
  EXPECT_EQ(3u, unit->sps.size());
  EXPECT_EQ(input.data() + 10, unit->pps.data());
  EXPECT_EQ(2u, unit->pps.size());
  EXPECT_TRUE(unit->starts_stream());
}

TEST(H264AccessUnit, JudgesUnits) {
  // `picture` means accepted without being a keyframe; the loop checks both facts from this one
  // value.
  enum Verdict { refused, picture, keyframe };
  struct Case {
    const char* name;
    Bytes input;
    Verdict verdict;
  };
  const Bytes slice = {0, 0, 1, 0x41, 7};
  const Bytes sps = {0, 0, 1, 0x67, 66}, other_sps = {0, 0, 1, 0x67, 67};
  const auto joined = [](std::initializer_list<Bytes> pieces) {
    Bytes all;
    for (const Bytes& piece : pieces) append(all, piece);
    return all;
  };
  // Limits come in pairs, the last accepted value next to the first refused one. A parameter set
  // of 1 + 65,534 bytes still fits the 16-bit length that an avcC box has for it. The largest unit
  // is judged by its output too: a short start code of 3 bytes becomes a length of 4, so 8,388,608
  // bytes of input with one short start code would give 8,388,609 and are refused, while a long
  // start code keeps the size.
  const Case cases[] = {
      {"nothing", {}, refused},
      {"no start code", {1, 2, 3, 4, 5}, refused},
      {"short start code", slice, picture},
      {"long start code", {0, 0, 0, 1, 0x41, 7}, picture},
      {"a zero too many in front", {0, 0, 0, 0, 1, 0x41, 7}, refused},
      {"a byte in front", {9, 0, 0, 1, 0x41, 7}, refused},
      {"IDR slice", {0, 0, 1, 0x65, 7}, keyframe},
      {"side information and a slice", {0, 0, 1, 0x06, 5, 0, 0, 1, 0x41, 7}, picture},
      {"side information alone", {0, 0, 1, 0x06, 5}, refused},
      {"parameter set alone", sps, refused},
      {"parameter set repeated", joined({sps, sps, slice}), picture},
      {"parameter set contradicted", joined({sps, other_sps, slice}), refused},
      {"empty NAL unit", {0, 0, 1, 0, 0, 1, 0x41, 7}, refused},
      {"start code at the end", {0, 0, 1, 0x41, 7, 0, 0, 1}, refused},
      {"type 0", {0, 0, 1, 0x40, 7}, refused},
      {"type 23", joined({slice, {0, 0, 1, 0x17, 7}}), picture},
      {"type 24", joined({slice, {0, 0, 1, 0x18, 7}}), refused},
      {"forbidden bit", {0, 0, 1, 0xc1, 7}, refused},
      {"most NAL units", repeated(slice, 1024), picture},
      {"one NAL unit more", repeated(slice, 1025), refused},
      {"longest parameter set", joined({{0, 0, 1, 0x67}, Bytes(65'534, 9), slice}), picture},
      {"one byte more in it", joined({{0, 0, 1, 0x67}, Bytes(65'535, 9), slice}), refused},
      {"largest unit", joined({{0, 0, 0, 1, 0x41}, Bytes(8'388'603, 9)}), picture},
      {"largest input, but it grows", joined({{0, 0, 1, 0x41}, Bytes(8'388'604, 9)}), refused},
      {"one byte more", joined({{0, 0, 0, 1, 0x41}, Bytes(8'388'604, 9)}), refused},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    const auto unit = h264_annexb_to_avcc(c.input);
    EXPECT_EQ(c.verdict != refused, unit.has_value());
    if (unit) EXPECT_EQ(c.verdict == keyframe, unit->keyframe);
  }
}

TEST(H264Sps, TellsTheSizeThatAnEncoderWasGiven) {
  // Sizes that are no multiple of 16 make the encoder crop: 1366 columns take 86 blocks, or 1376
  // pixels, of which 10 are cut off.
  for (const auto& [width, height] : {std::pair(16u, 16u), {640u, 480u}, {1366u, 768u}, {1920u, 1080u}, {98u, 402u}}) {
    SCOPED_TRACE(width);
    auto encoder = open_software_encoder({width, height, 30, 1'000'000});
    const auto frame = encoder->encode_software_frame(test_pictures::text(width, height), 0, PictureKind::usual);
    // The view outlives the temporary unit because it points into the frame's own bytes, so
    // `frame` has to stay alive while it is read.
    const auto sps_bytes = h264_annexb_to_avcc((*frame)->annexb)->sps;
    const auto sps = read_h264_sps(sps_bytes);
    ASSERT_TRUE(sps);
    ASSERT_TRUE(sps->picture_size());
    EXPECT_EQ(width, sps->picture_size()->width);
    EXPECT_EQ(height, sps->picture_size()->height);
    EXPECT_EQ((width + 15) / 16, sps->width_in_mbs);
    EXPECT_TRUE(sps->frame_mbs_only);

    // The size is told in the first half; a set cut off before it is no set.
    for (std::size_t length = 0; length <= 6; ++length) EXPECT_FALSE(read_h264_sps(sps_bytes.first(length)));
  }
}

TEST(H264Sps, ReadsWhatGraphicsCardsSend) {
  // Both sets for 98 by 402 code 7 by 26 blocks, which is 112 by 416 pixels, and crop 14 each way.
  // With colors that is told as 7 pairs, without colors as 14 single pixels, so the last case
  // fails if the cropping unit ignores the chroma format.
  const std::tuple<Bytes, std::uint64_t, std::uint64_t> cases[] = {
      {{0x67, 0x64, 0x00, 0x20, 0xac, 0xd9, 0x40, 0x56, 0x06, 0x1e, 0x6f, 0x01, 0x10}, 1366, 768},
      {{0x67, 0x64, 0x00, 0x0b, 0xac, 0xd9, 0x47, 0x0d, 0x78, 0x88, 0x8c, 0x04, 0x40}, 98, 402},
      {{0x67, 0x64, 0x00, 0x0b, 0xf3, 0x65, 0x1c, 0x35, 0xe3, 0xe3, 0xf0, 0x16, 0xc8}, 98, 402},  // without colors
  };
  for (const auto& [bytes, width, height] : cases) {
    const auto sps = read_h264_sps(bytes);
    ASSERT_TRUE(sps);
    ASSERT_TRUE(sps->picture_size());
    EXPECT_EQ(sps->profile, H264Sps::high);
    EXPECT_EQ(sps->picture_size()->width, width);
    EXPECT_EQ(sps->picture_size()->height, height);
  }
}

TEST(H264Sps, RefusesWhatItCannotTrust) {
  // Baseline, level 4, id 0, frame number 0, order type 2, one reference, no gaps; then the size in blocks.
  const Bytes head = {0x67, 66, 0, 40};
  const auto with = [&](Bytes rest) {
    Bytes all = head;
    append(all, rest);
    return all;
  };
  // Leading zeros are counted until a 1 comes; here the data runs out first. In the High profile
  // case the ones announce scaling lists, and the data ends inside the second list.
  EXPECT_FALSE(read_h264_sps(with(Bytes(60'000, 0))));                           // a number without an end
  EXPECT_FALSE(read_h264_sps({}));                                               // nothing at all
  EXPECT_FALSE(read_h264_sps(Bytes{0x67, 100, 0, 40, 0xff, 0xff, 0xff, 0xff}));  // High profile

  // One block each way, and cropping that takes away more than that: 8 pairs left and right
  const auto cropped = read_h264_sps(with({0b11011010, 0b01111100, 0b01001000, 0b10011101}));
  ASSERT_TRUE(cropped);
  // 2 * (8 + 8) columns are cropped from a picture only 16 wide. The set itself is still read;
  // picture_size() is what refuses it.
  EXPECT_EQ(32u, cropped->cropped_columns);
  EXPECT_FALSE(cropped->picture_size());
}

}  // namespace
}  // namespace zelto::media
