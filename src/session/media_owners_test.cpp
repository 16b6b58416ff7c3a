#include "session/media_owners.hpp"

#include <gtest/gtest.h>

#include "async/notifier.hpp"
#include "base/error.hpp"

namespace zelto::session {
namespace {

using namespace std::chrono_literals;
using enum MediaOwnerKind;

/// Owners that last until they are told to end.
class MediaOwners : public testing::Test {
protected:
  std::string start(MediaOwnerKind kind, const Uuid& id, std::size_t allowance = 0) {
    return failure_of([&] {
      owners_->start(cancel_, kind, id, allowance, [end = end_]() -> async::Awaitable<> { co_await async::take(end); });
    });
  }
  std::string start_failing(const Uuid& id) {
    return failure_of([&] {
      owners_->start(cancel_, peer, id, 0, []() -> async::Awaitable<> {
        throw std::runtime_error("a fault");
        co_return;
      });
    });
  }
  std::string wait(async::Awaitable<> waiting) {
    return failure_of([&] { runtime_.spawn(std::move(waiting)).wait().value(); });
  }
  template <class Step>
  static std::string failure_of(Step step) {
    try {
      step();
      return {};
    } catch (const EngineError& failure) {
      return failure.what();
    }
  }

  const std::shared_ptr<MediaOwnerRegistry> owners_ = std::make_shared<MediaOwnerRegistry>();
  const async::Runtime runtime_{{.name = "test"}};
  const Uuid id_ = Uuid::random(), other_ = Uuid::random();
  async::StopFlag cancel_, end_;
};

TEST_F(MediaOwners, wait_for_their_predecessors) {
  EXPECT_EQ(wait(owners_->wait_for_all()), "");
  EXPECT_EQ(start(peer, id_), "");
  EXPECT_EQ(start(peer, id_), "A prior media owner is still stopping");
  EXPECT_EQ(start(peer, id_, 1), "");
  EXPECT_EQ(start(peer, id_, 1), "A prior media owner is still stopping");
  EXPECT_EQ(start(colleague, id_), "");
  EXPECT_EQ(wait(owners_->wait_for_prior(other_, 1ms)), "");
  EXPECT_EQ(wait(owners_->wait_for_prior(id_, 1ms)), "The previous transport has not finished cleanup");
  EXPECT_EQ(wait(owners_->wait_for_all(1ms)), "A media owner has not finished cleanup; quitting was postponed");

  auto waiting = runtime_.spawn(owners_->wait_for_all());
  end_.raise();
  EXPECT_TRUE(waiting.wait().has_value());
  EXPECT_EQ(start(peer, id_), "");

  cancel_.raise();
  EXPECT_EQ(start(peer, other_), "The connection was cancelled");
}

TEST_F(MediaOwners, tell_a_failure_once) {
  EXPECT_EQ(start_failing(id_), "");
  EXPECT_EQ(wait(owners_->wait_for_prior(std::nullopt)), "A previous media owner failed");
  EXPECT_EQ(wait(owners_->wait_for_all()), "");
}

TEST_F(MediaOwners, are_bounded) {
  for (int count = 0; count < 64; ++count) EXPECT_EQ(start(colleague, Uuid::random()), "");
  EXPECT_EQ(start(colleague, Uuid::random()), "A prior media owner is still stopping");
  EXPECT_EQ(start(peer, Uuid::random()), "");
  end_.raise();
}

}  // namespace
}  // namespace zelto::session
