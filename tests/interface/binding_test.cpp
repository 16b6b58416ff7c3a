#include "zelto_binding.h"

#include <gtest/gtest.h>

#include <mutex>
#include <semaphore>
#include <thread>

#include "support/test_home.hpp"

namespace zelto::test {
namespace {

/// What happens to a call before its end, or after.
enum class Fate { awaited, never_begun, cancelled_unseen, cancelled, forgotten };

std::int32_t make_call(ZeltoBinding* engine, Fate fate) {
  std::binary_semaphore woken(0);
  const auto wake = [](void* semaphore) { static_cast<std::binary_semaphore*>(semaphore)->release(); };
  ZeltoPending* const pending = zelto_binding_call(zelto_binding_clone(engine), "startup_settings", "");
  if (fate == Fate::cancelled_unseen) zelto_pending_cancel(pending);
  if (fate != Fate::never_begun) {
    while (!zelto_pending_poll(pending, wake, &woken) && fate != Fate::forgotten) {
      if (fate == Fate::cancelled) zelto_pending_cancel(pending);
      woken.acquire();
    }
  }
  const bool has_result = fate != Fate::never_begun && fate != Fate::forgotten;
  const std::int32_t status = has_result ? zelto_pending_complete(pending, nullptr, nullptr) : -1;
  zelto_pending_free(pending);
  return status;
}

using Binding = TestHome;

TEST_F(Binding, calls_end_in_every_way_side_by_side) {
  for (int round = 0; round < 20; ++round) {
    ZeltoBinding* engine = nullptr;
    ASSERT_EQ(zelto_binding_new((home_ / "data").c_str(), &engine, nullptr, nullptr), ZELTO_DONE);
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
      threads.emplace_back([engine = zelto_binding_clone(engine)] {
        for (int call = 0; call < 10; ++call) {
          EXPECT_EQ(make_call(engine, Fate::awaited), ZELTO_DONE);
          EXPECT_EQ(make_call(engine, Fate::cancelled_unseen), ZELTO_CANCELLED);
          const std::int32_t status = make_call(engine, Fate::cancelled);
          EXPECT_TRUE(status == ZELTO_CANCELLED || status == ZELTO_DONE);
          make_call(engine, Fate::never_begun);
          make_call(engine, Fate::forgotten);
        }
        zelto_binding_free(engine, nullptr, nullptr);
      });
    }
    zelto_binding_free(engine, nullptr, nullptr);
    for (std::thread& thread : threads) thread.join();
  }
}

TEST_F(Binding, a_call_can_be_cancelled_while_somebody_is_woken) {
  std::mutex books;  // in which an application notes its calls
  const auto wake = [](void* mutex) { const std::lock_guard lock(*static_cast<std::mutex*>(mutex)); };
  ZeltoBinding* engine = nullptr;
  ASSERT_EQ(zelto_binding_new((home_ / "data").c_str(), &engine, nullptr, nullptr), ZELTO_DONE);
  ZeltoPending* const pending = zelto_binding_call(engine, "startup_settings", "");
  {
    const std::lock_guard lock(books);
    while (!zelto_pending_poll(pending, wake, &books)) std::this_thread::yield();
    zelto_pending_cancel(pending);
  }
  zelto_pending_free(pending);
}

}  // namespace
}  // namespace zelto::test
