#include <gtest/gtest.h>

#include <cstdlib>

#include "media/encoder.hpp"
#include "media/encoder_pictures_test.hpp"
#include "platform/scripted/scripted_codecs.hpp"

namespace zelto::media {
namespace {

using platform::Card;
using platform::ScriptedCodecs;

const SecretBytes keyframe_unit = {0, 0, 1, 0x67, 66, 0, 0, 1, 0x68, 1, 0, 0, 1, 0x65, 7};
const SecretBytes bare_keyframe_unit = {0, 0, 1, 0x65, 7};
const SecretBytes picture_unit = {0, 0, 1, 0x41, 7};

/// An encoder on a scripted card, fed with a screen on which something always changes.
class HardwareEncoding : public testing::Test {
protected:
  void open(const EncoderSettings& settings = {64, 48, 60, 1'000'000}) {
    encoder_.emplace(*open_h264_encoder(settings, codecs_));
    ASSERT_TRUE(encoder_->is_hardware());
  }

  EncodeResult encode(std::vector<Card::Step> steps, bool keyframe = false) {
    card_.steps.insert(card_.steps.end(), steps.begin(), steps.end());
    return encoder_->encode_bgra_frame(test_pictures::text(64, 48, ++scrolled_by_), 0,
                                       keyframe ? PictureKind::keyframe : PictureKind::usual);
  }

  const std::shared_ptr<Card> owned_card_ = std::make_shared<Card>();
  Card& card_ = *owned_card_;
  ScriptedCodecs codecs_{owned_card_};
  std::optional<H264Encoder> encoder_;
  std::size_t scrolled_by_ = 0;
};

TEST_F(HardwareEncoding, HandsOnWhatTheCardMakes) {
  open();
  const auto first = encode({Card::wish(), Card::unit(keyframe_unit)});
  ASSERT_TRUE(first && *first);
  EXPECT_TRUE((*first)->keyframe);
  EXPECT_EQ(keyframe_unit, (*first)->annexb);

  const auto second = encode({Card::wish(), Card::unit(picture_unit)});
  ASSERT_TRUE(second && *second);
  EXPECT_FALSE((*second)->keyframe);

  const auto same = encoder_->encode_bgra_frame(test_pictures::text(64, 48, scrolled_by_), 0, PictureKind::usual);
  EXPECT_TRUE(same && !*same);
  EXPECT_EQ((std::vector<bool>{true, false}), card_.keyframes_asked);
  EXPECT_EQ("MF-HW", encoder_->label());
}

TEST_F(HardwareEncoding, LetsTheCardWorkAhead) {
  open();
  // It asks for two more pictures before it has anything to show for the first one.
  const auto first = encode({Card::wish(), Card::wish(), Card::wish()});
  EXPECT_TRUE(first && !*first);
  EXPECT_TRUE(encoder_->awaiting_output());

  // Both wishes are still good, so no event has to come before the next pictures go out.
  EXPECT_TRUE(*encode({Card::unit(keyframe_unit)}));
  EXPECT_FALSE(encoder_->awaiting_output());
  EXPECT_TRUE(*encode({Card::unit(picture_unit)}));
  EXPECT_TRUE(encoder_->is_hardware());
}

TEST_F(HardwareEncoding, AsksUntilAStreamCanStart) {
  open();
  EXPECT_TRUE(*encode({Card::wish(), Card::unit(bare_keyframe_unit)}));
  EXPECT_TRUE(encoder_->keyframe_pending());
  EXPECT_TRUE(*encode({Card::wish(), Card::unit(keyframe_unit)}));
  EXPECT_FALSE(encoder_->keyframe_pending());
  EXPECT_EQ((std::vector<bool>{true, true}), card_.keyframes_asked);
}

TEST_F(HardwareEncoding, StartsAnewWhenAUnitHadToBeGivenUp) {
  open();
  EXPECT_TRUE(*encode({Card::wish(), Card::unit(keyframe_unit)}));
  const auto newest = encode({Card::unit(picture_unit), Card::unit(picture_unit), Card::wish()});
  EXPECT_TRUE(*newest);
  EXPECT_TRUE(encoder_->keyframe_pending());
}

TEST_F(HardwareEncoding, GoesOnInSoftwareAfterAnyFailure) {
  struct Case {
    const char* name;
    std::vector<Card::Step> steps;
    bool takes_pictures;
  };
  const Case cases[] = {
      {"silence", {}, true},
      {"silence after the picture", {Card::wish()}, true},
      {"failure", {Card::wish(), Card::failure()}, true},
      {"refused picture", {Card::wish()}, false},
      {"malformed unit", {Card::wish(), Card::unit({1, 2, 3})}, true},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    card_ = {};
    open();
    EXPECT_TRUE(*encode({Card::wish(), Card::unit(keyframe_unit)}));
    card_.takes_pictures = c.takes_pictures;
    const auto encoded = encode(c.steps);
    ASSERT_TRUE(encoded && *encoded);
    EXPECT_TRUE((*encoded)->keyframe);
    EXPECT_EQ("OpenH264", encoder_->label());
    EXPECT_FALSE(card_.is_open);
  }
}

TEST_F(HardwareEncoding, GivesUpOnTheEighthSilentPicture) {
  open();
  for (int i = 0; i < 7; ++i) {
    const auto silent = encode({Card::wish(), Card::wish()});
    EXPECT_TRUE(silent && !*silent && encoder_->is_hardware());
  }
  const auto eighth = encode({Card::wish(), Card::wish()});
  ASSERT_TRUE(eighth && *eighth);
  EXPECT_TRUE((*eighth)->keyframe);
  EXPECT_FALSE(encoder_->is_hardware());
}

TEST_F(HardwareEncoding, KeepsTheCardWhileSoftwareCannotTakeOver) {
  open({4096, 2304, 60, 1'000'000});  // too large for the software encoder
  EXPECT_EQ(EncoderError::failed, encode({Card::failure()}).error());
  EXPECT_TRUE(encoder_->is_hardware());
  EXPECT_TRUE(*encode({Card::wish(), Card::unit(keyframe_unit)}));
}

TEST_F(HardwareEncoding, RemembersTheBitRateForTheNextEncoder) {
  open({320, 240, 60, 1'000'000});
  EXPECT_FALSE(encoder_->set_encoder_bitrate(99'999));
  EXPECT_FALSE(encoder_->set_encoder_bitrate(24'000'001));
  EXPECT_TRUE(encoder_->set_encoder_bitrate(24'000'000));
  card_.follows_bit_rate = false;
  EXPECT_FALSE(encoder_->set_encoder_bitrate(100'000));

  const auto bytes_in_software = [&] {
    EXPECT_TRUE(*encode({Card::failure()}));
    std::size_t bytes = 0;
    for (std::size_t i = 0; i < 30; ++i) {
      const auto encoded =
          encoder_->encode_bgra_frame(test_pictures::video(320, 240, i), i * 33'333, PictureKind::usual);
      bytes += (*encoded)->annexb.size();
    }
    return bytes;
  };
  const std::size_t at_lowest_rate = bytes_in_software();
  EXPECT_TRUE(encoder_->set_encoder_bitrate(2'000'000));
  EXPECT_LT(2 * at_lowest_rate, bytes_in_software());
}

TEST_F(HardwareEncoding, IsOnlyTriedWhereItCanWork) {
  struct Case {
    const char* name;
    const char* refusal;  // ZELTO_NO_HW_ENC
    EncoderSettings settings;
    bool hardware;
  };
  const EncoderSettings usual{64, 48, 60, 1'000'000};
  const Case cases[] = {
      {"not refused", nullptr, usual, true},
      {"refused", "1", usual, false},
      {"other value", "true", usual, true},
      {"longer value", "11", usual, true},
      {"low bit rate", nullptr, {64, 48, 60, 99'999}, false},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    if (c.refusal) setenv("ZELTO_NO_HW_ENC", c.refusal, 1);
    const auto encoder = open_h264_encoder(c.settings, codecs_);
    unsetenv("ZELTO_NO_HW_ENC");
    EXPECT_EQ(c.hardware, encoder->is_hardware());
  }
}

}  // namespace
}  // namespace zelto::media
