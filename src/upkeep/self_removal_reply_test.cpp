#include "upkeep/self_removal_reply.hpp"

#include <gtest/gtest.h>

namespace zelto::upkeep {
namespace {

TEST(SelfRemovalReply, only_a_refusal_for_good_gives_up) {
  EXPECT_EQ(classify_self_removal_reply(true), RemovalQueueState::removed);
  EXPECT_EQ(classify_self_removal_reply(false), RemovalQueueState::stale);
  const auto failed = [](std::uint16_t status) {
    return classify_self_removal_reply(tl::make_unexpected(backend::SaasError("no", "code", status)));
  };
  for (const std::uint16_t status : {0, 408, 425, 429, 500, 503}) {
    EXPECT_EQ(failed(status), RemovalQueueState::queued) << status;
  }
  for (const std::uint16_t status : {400, 401, 403, 404, 409, 499}) {
    try {
      failed(status);
      ADD_FAILURE() << status;
    } catch (const EngineError& error) {
      EXPECT_STREQ(error.what(), "no");
    }
  }
}

}  // namespace
}  // namespace zelto::upkeep
