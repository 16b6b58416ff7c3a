/*
 * Spawns coroutines on real runtimes and checks how they end: with a value, with an `EngineError`,
 * or abnormally after a fault, an abort or the end of the runtime. The test thread blocks in
 * `wait()`, which returns when the body's frame is gone, so counts made by destructors can be read
 * right afterwards. Short sleeps, counters and promises bring a task to a certain point before the
 * test acts on it.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <boost/asio/this_coro.hpp>
#include <csignal>
#include <future>
#include <thread>

#include "async/blocking.hpp"
#include "async/end_of_process.hpp"
#include "async/notifier.hpp"
#include "async/one_shot.hpp"
#include "async/queue.hpp"
#include "async/resolve.hpp"
#include "async/runtime.hpp"
#include "async/stop_flag.hpp"
#include "async/threads.hpp"
#include "async/within.hpp"

namespace zelto::async {
namespace {

using namespace std::chrono_literals;
using boost::asio::this_coro::executor;

struct CountEnd {
  std::atomic<int>* ends;
  ~CountEnd() { ++*ends; }
};

// The count goes up when the frame is destroyed, by an abort or otherwise. A task aborted before
// its first step never builds `end` and counts nothing.
Awaitable<> wait_forever(std::atomic<int>& ends) {
  const CountEnd end{&ends};
  co_await sleep_for(24h);
}

TEST(Task, ends_in_one_of_three_ways) {
  const Runtime runtime({"test", 2});
  EXPECT_EQ(runtime.spawn([]() -> Awaitable<std::string> { co_return "value"; }()).wait().value(), "value");

  // Derived from `EngineError`: the outcome keeps the exception pointer, so `value()` throws a
  // `Refusal` and not a sliced base.
  struct Refusal : EngineError {
    using EngineError::EngineError;
  };
  auto refused = runtime.spawn([]() -> Awaitable<int> {
    co_await sleep_for(1ms);
    throw Refusal("The engine is busy");
  }());
  Outcome<int> refusal = refused.wait();
  ASSERT_NE(refusal.failure(), nullptr);
  EXPECT_STREQ(refusal.failure()->what(), "The engine is busy");
  EXPECT_THROW(std::move(refusal).value(), Refusal);

  auto faulty = runtime.spawn([]() -> Awaitable<int> {
    co_await sleep_for(0s);
    throw std::logic_error("fault");
  }());
  // A `logic_error` is no `EngineError`: `run` notes the fault and leaves `outcome_` at its
  // default, index 0, which reads as an abnormal end.
  Outcome<int> fault = faulty.wait();
  EXPECT_TRUE(fault.ended_abnormally());
  EXPECT_THROW(std::move(fault).value(), TaskEnded);
}

TEST(Task, dropping_the_handle_runs_every_destructor) {
  const Runtime runtime({"test", 2});
  std::atomic<int> ends = 0;
  {
    const auto task = runtime.spawn([](std::atomic<int>& ends) -> Awaitable<> {
      const CountEnd end{&ends};
      co_await within(1h, wait_forever(ends));
    }(ends));
    // Time for both frames, this task's and that of `wait_forever`, to come to their waits.
    // Dropped before its first step, the task would count nothing and the loop below would never
    // see a 2.
    std::this_thread::sleep_for(5ms);
  }
  runtime
      .spawn([](std::atomic<int>& ends) -> Awaitable<> {
        while (ends < 2) co_await sleep_for(1ms);
      }(ends))
      .wait();
  EXPECT_EQ(ends, 2);
}

TEST(Task, a_detached_task_runs_on_and_its_fault_is_told) {
  // Declared before the runtime and so destroyed after it: the callback refers to it.
  std::promise<std::string> told;
  const Runtime runtime({"test", 1, [&](std::string_view what) { told.set_value(std::string(what)); }});
  runtime
      .spawn([]() -> Awaitable<> {
        co_await sleep_for(5ms);
        throw std::runtime_error("out of order");
      }())
      .detach("painter");
  EXPECT_EQ(told.get_future().get(), "painter: out of order");
}

TEST(Runtime, dropping_it_wakes_whoever_waits_for_its_tasks) {
  std::atomic<int> ends = 0;
  auto [sender, receiver] = make_queue<int>(1);
  auto runtime = std::make_unique<Runtime>(RuntimeOptions{"test", 4});
  std::vector<std::thread> callers;
  std::atomic<int> abnormal = 0;
  std::atomic<int> started = 0;
  for (int i = 0; i < 8; ++i) {
    // The thread owns its task through the closure. `started` goes up just before the wait; if the
    // task ends in between, `wait()` finds `ended_` set and returns at once.
    callers.emplace_back([&, task = runtime->spawn(wait_forever(ends))]() mutable {
      ++started;
      abnormal += task.wait().ended_abnormally();
    });
  }
  // One more waits at a queue that outlives the runtime.
  auto reader = runtime->spawn([](QueueReceiver<int>& queue) -> Awaitable<> { co_await queue.receive(); }(receiver));
  while (started < 8) std::this_thread::yield();
  runtime.reset();
  for (std::thread& caller : callers) caller.join();
  EXPECT_EQ(abnormal, 8);
  EXPECT_EQ(ends, 8);
  EXPECT_TRUE(reader.wait().ended_abnormally());
}

TEST(Runtime, its_last_reference_may_go_on_one_of_its_own_threads) {
  std::atomic<int> ends = 0;
  auto runtime = std::make_shared<Runtime>(RuntimeOptions{"test", 4});
  auto other = runtime->spawn(wait_forever(ends));
  std::promise<void> dropped;
  runtime
      ->spawn([](std::shared_ptr<Runtime> last, std::promise<void>& dropped) -> Awaitable<> {
        while (last.use_count() > 1) co_await sleep_for(1ms);
        // The loop has seen the test's reference go, so this is the last one, and the `Runtime` is
        // destroyed on its own worker by a coroutine that it runs. The next line is still reached,
        // as nothing is awaited in between.
        last.reset();
        dropped.set_value();
      }(runtime, dropped))
      .detach("last user");
  runtime.reset();
  dropped.get_future().get();
  EXPECT_TRUE(other.wait().ended_abnormally());
  EXPECT_EQ(ends, 1);
}

TEST(Runtime, takes_no_new_work_while_it_closes) {
  std::atomic<int> ends = 0;
  auto runtime = std::make_unique<Runtime>(RuntimeOptions{"test", 1});
  // A destructor cannot `co_await`, so the executor is fetched beforehand and kept here.
  struct SpawnAtEnd {
    Executor executor;
    std::atomic<int>* ends;
    // Runs as the frame is destroyed, while the runtime closes: `register_task` gives false, and
    // `spawn` starts the task and then aborts it.
    ~SpawnAtEnd() { spawn(executor, wait_forever(*ends)).detach("late"); }
  };
  auto task = runtime->spawn([](std::atomic<int>& ends) -> Awaitable<> {
    const SpawnAtEnd late{co_await executor, &ends};
    co_await sleep_for(1h);
  }(ends));
  std::this_thread::sleep_for(5ms);
  runtime.reset();
  // Read right after the reset, so the destructor has to wait for the late task too. The 1 also
  // shows that this task took its first step before the abort reached it.
  EXPECT_EQ(ends, 1);
}

/// Such tasks never sleep, so it is not enough to wake them.
TEST(Task, one_that_always_finds_something_ready_ends_at_an_abort_and_at_a_deadline) {
  const Runtime runtime({"test", 1});
  constexpr auto take_for_ever = [](std::atomic<int>& taken) -> Awaitable<> {
    const StopFlag raised;
    raised.raise();
    // The five seconds are a way out: if the abort had no effect, the loop would end normally and
    // the checks below would fail instead of hanging.
    for (const Instant give_up = SteadyClock::now() + 5s; SteadyClock::now() < give_up; ++taken) co_await take(raised);
  };
  constexpr auto work_for_ever = [](std::atomic<int>& done) -> Awaitable<> {
    for (const Instant give_up = SteadyClock::now() + 5s; SteadyClock::now() < give_up; ++done)
      co_await check_aborted();
  };
  // The plus turns both lambdas into function pointers; as closures they have different types and
  // could not share one list.
  for (const auto& body : {+take_for_ever, +work_for_ever}) {
    std::atomic<int> steps = 0;
    auto task = runtime.spawn(body(steps));
    while (steps == 0) std::this_thread::yield();
    task.abort();
    EXPECT_TRUE(task.wait().ended_abnormally());
    EXPECT_FALSE(runtime.spawn(within(5ms, body(steps))).wait().value());
  }
}

TEST(Task, takes_nothing_more_once_it_is_aborted) {
  const Runtime runtime({"test", 1});
  Notifier started;
  auto [sender, receiver] = make_queue<int>(1);
  // Declared empty first, because the coroutine takes a reference to its own handle. It waits for
  // `started`, so it does not touch the handle before the assignment is done.
  Task<> task;
  task = runtime.spawn([](Notifier& started, Task<>& itself, QueueReceiver<int>& queue) -> Awaitable<> {
    co_await take(started);
    itself.abort();
    co_await queue.receive();
  }(started, task, receiver));
  // The item is there before the task wakes, so `receive()` could take it without sleeping. After
  // the abort it leaves it, and the 1 is still queued.
  sender.try_send(1);
  started.notify();
  EXPECT_TRUE(task.wait().ended_abnormally());
  EXPECT_EQ(receiver.try_take(), 1);
}

/// As when a runtime closes while somebody begins a task there.
TEST(Task, ends_also_when_it_is_aborted_before_its_first_step) {
  const Runtime runtime({"test", 1});
  std::promise<void> is_free;
  // Holds the single worker, so nothing of the task can run until `is_free` is set. The steps of
  // `spawn` are done by hand to put the abort before the start; `begin_to_hear` makes it count
  // once the signal has its slot.
  boost::asio::post(runtime.executor(), [&] { is_free.get_future().wait(); });
  const Executor executor = detail::executor_of_its_own(runtime.executor());
  const auto state = std::make_shared<detail::TaskState<void>>(executor);
  detail::register_task(executor, *state);
  state->abort();
  std::atomic<int> ends = 0;
  detail::TaskState<void>::start(state, executor, wait_forever(ends));
  is_free.set_value();
  EXPECT_TRUE(state->wait().ended_abnormally());
}

TEST(EndOfProcess, ends_all_work_and_hangs_nobody_up) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto end = [] {
    std::atomic<int> ends = 0;
    // `std::exit` does not destroy locals, and the runtime is still used after `end_all_work`, so
    // it is deleted by hand.
    auto* const runtime = new Runtime({"test", 2});
    auto sleeping = runtime->spawn(wait_forever(ends));
    auto blocked =
        runtime->spawn([]() -> Awaitable<> { co_await blocking([] { std::this_thread::sleep_for(50ms); }); }());
    std::this_thread::sleep_for(20ms);
    const Instant start = SteadyClock::now();
    end_all_work(5s);
    EXPECT_EQ(ends, 1);
    // The job takes 50 ms and began about 20 ms earlier, so some 30 ms are left to wait for. The
    // upper bound lies far below the 5 s limit: the call returns when the work is over.
    EXPECT_GT(SteadyClock::now() - start, 20ms) << "a job still runs";
    EXPECT_LT(SteadyClock::now() - start, 2s);
    EXPECT_TRUE(sleeping.wait().ended_abnormally());
    EXPECT_TRUE(blocked.wait().ended_abnormally());
    // The old runtime and a new one both refuse now: `spawn` drops the body unstarted and the task
    // has ended before `wait()` is called, so no worker is needed.
    EXPECT_TRUE(runtime->spawn(wait_forever(ends)).wait().ended_abnormally());
    EXPECT_TRUE(Runtime({"late"}).spawn(wait_forever(ends)).wait().ended_abnormally());
    delete runtime;
    // The parent sees the exit code, so failed checks in the child have to travel in it.
    std::exit(testing::Test::HasFailure() ? 1 : 0);
  };
  EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
}

TEST(Within, keeps_the_result_and_borrows_safely) {
  const Runtime runtime({"test", 2});
  runtime
      .spawn([]() -> Awaitable<> {
        EXPECT_EQ(co_await within(1h, []() -> Awaitable<int> { co_return 7; }()), 7);
        std::atomic<int> ends = 0;
        EXPECT_FALSE(co_await within(5ms, wait_forever(ends)));
        EXPECT_EQ(ends, 1);  // already over when the deadline is told
        bool thrown = false;
        try {
          co_await within(1h, []() -> Awaitable<int> {
            co_await sleep_for(0s);
            throw EngineError("no");
          }());
        } catch (const EngineError&) {
          thrown = true;
        }
        EXPECT_TRUE(thrown);
      }())
      .wait()
      .value();
}

TEST(Blocking, brings_back_results_and_outlives_its_waiter) {
  const Runtime runtime({"test", 1});
  EXPECT_EQ(runtime.spawn([]() -> Awaitable<int> { co_return co_await blocking([] { return 5; }); }()).wait().value(),
            5);
  // `failure()` points into a temporary that lasts until the whole expression ends. The
  // `std::string` makes this a comparison of text, not of pointers.
  EXPECT_EQ(runtime
                .spawn([]() -> Awaitable<int> {
                  co_return co_await blocking([]() -> int { throw EngineError("The disk is full"); });
                }())
                .wait()
                .failure()
                ->what(),
            std::string("The disk is full"));

  std::promise<void> go;
  std::promise<int> finished;
  auto job = std::make_shared<std::pair<std::future<void>, std::promise<int>*>>(go.get_future(), &finished);
  {
    const auto task = runtime.spawn([](auto job) -> Awaitable<> {
      co_await blocking([job] {
        job->first.wait();
        job->second->set_value(1);
      });
    }(job));
    std::this_thread::sleep_for(5ms);
  }
  // The handle is gone and the job still waits. It finishes although nobody awaits it, and its own
  // copy of `job` keeps the pair alive.
  go.set_value();
  EXPECT_EQ(finished.get_future().get(), 1);
}

TEST(Resolve, knows_literals_and_the_local_name) {
  const Runtime runtime({"test", 1});
  const auto resolved = [&](std::string host) { return runtime.spawn(resolve(std::move(host))).wait().value(); };
  EXPECT_EQ(resolved("::1").at(0).to_string(), "::1");
  EXPECT_TRUE(resolved("localhost").at(0).is_loopback());
  EXPECT_TRUE(resolved("no such name").empty());
}

TEST(Threads, long_names_stay_distinct) {
  EXPECT_EQ(short_thread_name("zelto-engine"), "zelto-engine");
  EXPECT_EQ(short_thread_name("zelto-display-capture"), "display-capture");
  EXPECT_NE(short_thread_name("zelto-recording-writer-main"), short_thread_name("zelto-recording-writer-side"));
  EXPECT_LE(short_thread_name("zelto-recording-writer-main").size(), 15u);
}

/// Where a thread of ours takes the signal, this test program ends.
TEST(Threads, leave_signals_to_an_application_that_waits_for_them) {
  const Runtime runtime({"test", 1});
  runtime.spawn([]() -> Awaitable<> { co_await blocking([] {}); }()).wait().value();
  sigset_t awaited;
  sigemptyset(&awaited);
  sigaddset(&awaited, SIGUSR1);
  sigset_t before;
  // Blocked before it is sent, the signal stays pending for `sigtimedwait`. Sent to the process,
  // it would go to a thread that does not block it, and its default action ends the process.
  pthread_sigmask(SIG_BLOCK, &awaited, &before);
  ::kill(::getpid(), SIGUSR1);
  const timespec longest_wait{10, 0};
  EXPECT_EQ(sigtimedwait(&awaited, nullptr, &longest_wait), SIGUSR1);
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
}

}  // namespace
}  // namespace zelto::async
