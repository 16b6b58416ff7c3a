#include "media/screen_encoder.hpp"

#include <gtest/gtest.h>

#include <thread>

#include "async/runtime.hpp"
#include "base/error.hpp"
#include "media/encoder_pictures_test.hpp"
#include "platform/scripted/scripted_codecs.hpp"

namespace zelto::media {
namespace {

using namespace std::chrono_literals;
using platform::Card;

class ScreenEncoder : public testing::Test {
protected:
  /// Nothing when the encoder has ended.
  std::optional<EncodedPictureResult> encode(const ScreenEncoderJob& job, EncodeRequest request) const {
    return runtime_.spawn(job.encode(std::move(request)).receive()).wait().value();
  }

  const async::Runtime runtime_{{"session"}};
  const SharedFrame screen_ = test_pictures::text(64, 48);
};

TEST_F(ScreenEncoder, answers_for_each_picture) {
  const ScreenEncoderJob job = start_screen_encoder(64, 48, 1'000'000, false);
  const auto first = encode(job, {screen_});
  ASSERT_TRUE(first && *first && (*first)->unit);
  EXPECT_TRUE((*first)->unit->keyframe);
  EXPECT_EQ((*first)->encoder_label, "OpenH264");
  EXPECT_FALSE((*first)->keyframe_pending || (*first)->awaiting_output);

  const auto same = encode(job, {screen_, 20'000});
  ASSERT_TRUE(same && *same);
  EXPECT_FALSE((*same)->unit);
  EXPECT_TRUE((*encode(job, {screen_, 40'000, PictureKind::keyframe}))->unit->keyframe);
}

TEST_F(ScreenEncoder, changes_the_bit_rate_before_the_picture) {
  const auto card = std::make_shared<Card>();
  card->steps = {Card::wish(), Card::unit({0, 0, 1, 0x67, 66, 0, 0, 1, 0x68, 1, 0, 0, 1, 0x65, 7})};
  platform::ScriptedCodecs codecs(card);
  const ScreenEncoderJob job = start_screen_encoder(64, 48, 1'000'000, false, codecs);
  EXPECT_EQ((*encode(job, {.frame = screen_, .settings = {{64, 48, 60, 2'000'000}}}))->encoder_label, "MF-HW");
  EXPECT_EQ(card->bit_rates_of_pictures, std::vector<std::uint32_t>{2'000'000});
}

TEST_F(ScreenEncoder, says_once_why_it_cannot_be_opened) {
  const ScreenEncoderJob job = start_screen_encoder(15, 48, 1'000'000, false);
  const auto refusal = encode(job, {screen_});
  ASSERT_TRUE(refusal);
  EXPECT_EQ(refusal->error(), EncoderError::invalid_parameters);
  EXPECT_FALSE(encode(job, {screen_}));
}

TEST_F(ScreenEncoder, ends_with_its_job) {
  std::vector<ScreenEncoderJob> jobs;
  const auto start_failure = [&]() -> std::string {
    try {
      jobs.push_back(start_screen_encoder(64, 48, 1'000'000, false));
    } catch (const EngineError& error) {
      return error.what();
    }
    return "";
  };
  const auto start_8 = [&] {
    const Instant patience_ends = SteadyClock::now() + 10s;
    while (jobs.size() < 8 && SteadyClock::now() < patience_ends) {
      if (!start_failure().empty()) std::this_thread::sleep_for(1ms);
    }
    return jobs.size() == 8;
  };
  ASSERT_TRUE(start_8());
  EXPECT_EQ(start_failure(), "Screen video encoder is busy");
  const EncodeAnswer unheard = jobs.back().encode({screen_});
  jobs.pop_back();
  EXPECT_TRUE(start_8()) << "the thread goes on without its job";
}

}  // namespace
}  // namespace zelto::media
