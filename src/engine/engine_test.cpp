/*
 * Tests how the engine ends, how failures of commands reach the application, and how values cross
 * the C boundary. Most engine tests run on a small family of commands made for them, which wait,
 * fail or drop the engine on purpose. These commands share latches and flags with the tests
 * through globals, which a test has to set before it makes the call.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <latch>
#include <thread>

#include "base/error.hpp"
#include "engine/c_values.hpp"
#include "engine/engine_handle.hpp"
#include "platform/helper_program.hpp"
#include "zelto_core.h"

namespace zelto::engine {
namespace {

using commands::Command;
using commands::command;

// The commands are plain functions in a constant table and cannot capture a test's latch, so they
// find it here.
std::latch* waiting_calls = nullptr;

async::Awaitable<> wait_for_ever() {
  // Tells the test that the call has reached the engine. The hour that follows is far longer than
  // the test, so only the end of the engine can end the wait.
  waiting_calls->count_down();
  co_await async::sleep_for(std::chrono::hours(1));
}

std::shared_ptr<ZeltoEngine> last_reference;

void drop_last_reference() {
  // Holds back until the test has finished using `last_reference` to start this call; the reset
  // then happens on a thread of the engine.
  waiting_calls->wait();
  last_reference.reset();
}

void fail_in_its_own_way() {
  throw std::runtime_error("nobody else's business");
}

void fail_with_a_zero_byte() {
  // The length keeps the zero byte and the "b", which a plain literal would lose.
  throw EngineError(std::string("a\0b", 3));
}

std::atomic<bool> is_undone = false;

void change_something_for_a_while(const session::EngineCore& core) {
  // The thread holds `work` until its function has ended, and this is what shutting down or
  // freeing has to wait for. The 200 ms make an end that does not wait show up as `is_undone`
  // still false.
  std::thread([work = core.unfinished.begin()] {
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    is_undone = true;
  }).detach();
}

constexpr Command test_commands[] = {
    command<change_something_for_a_while>("change_something_for_a_while"),
    command<wait_for_ever>("wait_for_ever"),
    command<drop_last_reference>("drop_last_reference"),
    command<fail_in_its_own_way>("fail_in_its_own_way"),
    command<fail_with_a_zero_byte>("fail_with_a_zero_byte"),
};
const commands::CommandFamily test_families[] = {test_commands};

std::shared_ptr<ZeltoEngine> new_test_engine() {
  return std::make_shared<ZeltoEngine>(testing::TempDir(), test_families);
}

// Expects the call to fail, and copies the sentence before giving its memory back.
std::string failure_of(const ::ZeltoEngine* handle, const char* command) {
  char* text = nullptr;
  EXPECT_EQ(zelto_engine_call(handle, command, nullptr, &text), 1);
  const std::string sentence = text;
  zelto_string_free(text);
  return sentence;
}

TEST(Engine, calls_that_wait_end_when_another_thread_frees_it) {
  constexpr int callers = 8;
  std::latch waiting(callers);
  waiting_calls = &waiting;
  auto* handle = new ::ZeltoEngine{new_test_engine()};
  std::vector<std::thread> threads;
  for (int i = 0; i < callers; ++i) {
    threads.emplace_back([&] { EXPECT_EQ(failure_of(handle, "wait_for_ever"), "The engine stopped this command"); });
  }
  // All eight calls must be inside the engine before the handle goes, since a later one would read
  // a deleted handle.
  waiting.wait();
  zelto_engine_free(handle);
  for (std::thread& thread : threads) thread.join();
}

TEST(Engine, an_end_waits_until_its_changes_to_the_computer_are_undone) {
  auto* handle = new ::ZeltoEngine{new_test_engine()};
  char* text = nullptr;
  // Both rounds use one handle, so the second also shows that a command still runs after a
  // shutdown. Freeing has to come last.
  for (const bool shuts_down : {true, false}) {
    is_undone = false;
    EXPECT_EQ(zelto_engine_call(handle, "change_something_for_a_while", nullptr, &text), 0);
    zelto_string_free(text);
    if (shuts_down) {
      EXPECT_EQ(zelto_engine_shutdown(handle, nullptr), 0);
    } else {
      zelto_engine_free(handle);
    }
    EXPECT_TRUE(is_undone);
  }
}

TEST(Engine, a_fault_in_a_command_ends_that_command_only) {
  auto* handle = new ::ZeltoEngine{new_test_engine()};
  // The exception's own text must not appear. The next call on the same handle shows that the
  // engine still works.
  EXPECT_EQ(failure_of(handle, "fail_in_its_own_way"), "The engine stopped this command");
  EXPECT_EQ(failure_of(handle, "fail_with_a_zero_byte"), "a b");
  zelto_engine_free(handle);
}

TEST(Engine, its_last_reference_may_go_on_one_of_its_own_threads) {
  std::latch started(1);
  waiting_calls = &started;
  last_reference = new_test_engine();
  auto task = last_reference->call("drop_last_reference", SecretText("{}"));
  // Counted down only after `call` has returned, so the engine cannot go while this thread is
  // still calling through the pointer.
  started.count_down();
  task.wait();
  EXPECT_EQ(last_reference, nullptr);
}

TEST(Engine, asks_for_the_separate_helper_program_even_when_it_cannot_start) {
  // Either outcome proves that the separate program was asked for: its path is found, or the error
  // says that it is missing.
  const auto has_separate_helper = [] {
    try {
      return platform::helper_program_path().filename() == "zelto-remote-helper";
    } catch (const EngineError& failure) {
      return failure.what() == std::string("The Zelto Remote helper program is missing; reinstall Zelto Remote");
    }
  };
  // Holds only while nothing in this process has called zelto_engine_new. The other tests here
  // build their handles directly and so leave the setting alone.
  EXPECT_FALSE(has_separate_helper());
  ::ZeltoEngine* handle = nullptr;
  EXPECT_EQ(zelto_engine_new("relative", &handle, nullptr), 1);
  EXPECT_TRUE(has_separate_helper());
}

TEST(CValues, texts_are_utf8_and_end_at_their_first_zero_byte) {
  char* text = nullptr;
  // The 16 bytes include the zero. The lone byte 0xFC is not UTF-8 and becomes the three bytes of
  // the replacement character, and the zero becomes a blank.
  write_c_string(&text, std::string_view("/home/J\xfcrg\0/logs", 16));
  EXPECT_STREQ(text, "/home/J\xef\xbf\xbdrg /logs");
  zelto_string_free(text);
}

TEST(CValues, pictures_keep_their_memory_and_exact_size) {
  ByteBlock block(3);
  std::memcpy(block.data(), "abc", 3);
  const std::uint8_t* memory = block.data();
  std::uint8_t* data = nullptr;
  std::size_t size = 0;
  write_c_bytes(&data, &size, std::move(block));
  // The same address shows that the block's memory was handed over and not copied.
  EXPECT_EQ(data, memory);
  EXPECT_EQ(size, 3u);
  EXPECT_EQ(std::memcmp(data, "abc", 3), 0);
  zelto_bytes_free(data, size);
}

}  // namespace
}  // namespace zelto::engine
