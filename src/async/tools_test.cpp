/*
 * Checks the building blocks through which tasks talk and wait: queues, one-shot questions, cells,
 * notifiers, locks, clocks, broadcasts, races and sockets. A test sets up its sources on the test
 * thread and hands coroutines to `run`, which blocks until they end. Many sources are made ready
 * before the wait that takes from them, so the result does not hang on which worker runs first.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ip/udp.hpp>
#include <boost/asio/this_coro.hpp>
#include <numeric>

#include "async/broadcast.hpp"
#include "async/cell.hpp"
#include "async/clock.hpp"
#include "async/inherited_sockets_test.hpp"
#include "async/mutex.hpp"
#include "async/notifier.hpp"
#include "async/one_shot.hpp"
#include "async/open_socket.hpp"
#include "async/queue.hpp"
#include "async/runtime.hpp"
#include "async/stop_flag.hpp"
#include "async/within.hpp"

namespace zelto::async {
namespace {

using namespace std::chrono_literals;

/// Runs one coroutine to its end on a runtime with several workers.
class Tools : public testing::Test {
protected:
  // Blocks the test's own thread. `value()` throws again here what the body threw as an
  // `EngineError`, and `TaskEnded` after any other fault.
  template <class T>
  T run(Awaitable<T> body) {
    return runtime_.spawn(std::move(body)).wait().value();
  }

  Runtime runtime_{{"test", 4}};
};

TEST_F(Tools, a_queue_hands_back_what_it_does_not_take) {
  auto [sender, receiver] = make_queue<std::string>(1);
  std::string first = "first text that is too long to be kept inside";
  std::string second = "second text that is too long to be kept inside";
  EXPECT_EQ(sender.try_send(std::move(first)), Sent::yes);
  EXPECT_EQ(sender.try_send(std::move(second)), Sent::full);
  EXPECT_EQ(second.substr(0, 6), "second");  // NOLINT(bugprone-use-after-move): not taken, so not moved
  // Capacity 1 and nobody receives, so the 5 ms run out. The text stays with the caller, who can
  // send it again.
  EXPECT_EQ(run(sender.send_within(5ms, second)), Sent::full);
  EXPECT_EQ(second.substr(0, 6), "second");
  receiver.stop();
  EXPECT_EQ(sender.try_send(std::move(second)), Sent::closed);
  EXPECT_EQ(run(receiver.receive())->substr(0, 5), "first");
  EXPECT_EQ(run(receiver.receive()), std::nullopt);
}

TEST_F(Tools, a_full_queue_can_give_up_its_oldest_item) {
  auto [sender, receiver] = make_queue<int>(2);
  // Capacity 2: 1 and 2 fill the queue, and 3 pushes out the 1.
  for (const int item : {1, 2, 3}) EXPECT_TRUE(sender.send_over_oldest(item));
  EXPECT_EQ(run(receiver.receive()), 2);
  EXPECT_EQ(run(receiver.receive()), 3);
  receiver.stop();
  EXPECT_FALSE(sender.send_over_oldest(4));
}

TEST_F(Tools, a_queue_closes_with_its_last_sender_and_delivers_the_rest) {
  auto ends = make_queue<int>(4);
  auto second = ends.sender;
  ends.sender.try_send(1);
  // The copy in `second` keeps the queue open, so the `nullopt` from `try_take` below means empty,
  // not ended.
  ends.sender = {};
  EXPECT_EQ(run(ends.receiver.receive()), 1);
  EXPECT_EQ(ends.receiver.try_take(), std::nullopt);
  second.try_send(2);
  second = {};
  QueueReceiver<int> next_user = std::move(ends.receiver);
  EXPECT_EQ(run(next_user.receive()), 2);
  EXPECT_EQ(run(next_user.receive()), std::nullopt);
}

TEST_F(Tools, an_item_may_hold_a_sender_of_its_own_queue) {
  struct Item {
    QueueSender<Item> sender;
  };
  auto ends = make_queue<Item>(4);
  // The queued item is itself a sender of the queue it lies in, a circle. Dropping the receiver
  // closes the queue all the same.
  ends.sender.try_send(Item{ends.sender});
  ends.receiver = {};
  EXPECT_TRUE(ends.sender.is_closed());
}

TEST_F(Tools, both_ends_of_a_question_see_the_other_go) {
  auto first = make_one_shot<int>();
  first.reply = {};
  EXPECT_EQ(run(first.answer.receive()), std::nullopt);

  auto second = make_one_shot<int>();
  auto gone = runtime_.spawn([](Reply<int>& reply) -> Awaitable<> { co_await take(reply); }(second.reply));
  second.answer = {};
  gone.wait().value();
  EXPECT_FALSE(second.reply.send(1));

  auto third = make_one_shot<int>();
  EXPECT_TRUE(third.reply.send(3));
  EXPECT_EQ(run(third.answer.receive()), 3);
}

TEST_F(Tools, a_cell_shows_each_reader_every_change_once) {
  Cell<int> cell(1);
  // `changes()` starts after the present value, `values()` starts with it. Setting 2 twice before
  // the read gives one item, not two.
  auto news = cell.changes();
  auto all = cell.values();
  EXPECT_EQ(all.try_take(), 1);
  EXPECT_EQ(news.try_take(), std::nullopt);
  cell.set(2);
  cell.set(2);
  EXPECT_EQ(run(take(news)), 2);
  EXPECT_EQ(news.try_take(), std::nullopt);
}

TEST_F(Tools, a_notifier_keeps_one_wake_up) {
  Notifier notifier;
  notifier.notify();
  notifier.notify();
  run(take(notifier));
  EXPECT_FALSE(notifier.try_take());
}

TEST_F(Tools, a_raised_stop_flag_ends_every_wait) {
  const StopFlag stop;
  std::vector<Task<std::monostate>> waiters;
  for (int i = 0; i < 3; ++i) waiters.push_back(runtime_.spawn(take(stop)));
  EXPECT_FALSE(stop.is_raised());
  stop.raise();
  for (auto& waiter : waiters) EXPECT_TRUE(waiter.wait().has_value());
  run(take(stop));
}

TEST_F(Tools, a_clock_can_skip_what_somebody_waits_for) {
  const Clock clock;
  const std::uint64_t start = clock.unix_now();
  auto sleeper = runtime_.spawn([](Clock clock) -> Awaitable<> {
    // The copy shares its time with the test's clock, so a skip there wakes this sleeper. The
    // waits add up to 0 + 1 + 2 = 3 h.
    for (const Duration wait : {0h, 1h, 2h}) co_await take(clock.after(wait));
  }(clock));
  // While no alarm is set, the skip gives nothing, counts as zero, and the loop tries again. Real
  // time that passes shortens the skips, hence the minute of slack below.
  Duration passed{};
  while (!sleeper.try_take()) passed += clock.skip_to_next_alarm().value_or(Duration());
  EXPECT_GT(passed, 3h - 1min);
  EXPECT_LE(passed, 3h);
  EXPECT_GE(clock.unix_now(), start + 3 * 60 * 60 - 60);
  EXPECT_FALSE(clock.skip_to_next_alarm());
}

TEST_F(Tools, a_slow_receiver_of_a_broadcast_is_told_what_it_missed) {
  const Broadcast<int> broadcast(2);
  auto receiver = broadcast.subscribe();
  for (int i = 1; i <= 5; ++i) broadcast.send(i);
  // Room for 2 of 5: 1, 2 and 3 are lost, and the receiver is told so before it gets 4 and 5.
  EXPECT_EQ(std::get<Missed>(run(take(receiver))).count, 3u);
  EXPECT_EQ(std::get<int>(run(take(receiver))), 4);
  EXPECT_EQ(std::get<int>(run(take(receiver))), 5);
  EXPECT_FALSE(receiver.try_take());
}

TEST_F(Tools, the_lock_goes_first_come_first_served_past_waiters_that_gave_up) {
  const Runtime one_by_one({"test", 1});
  // With a single worker, tasks spawned earlier come to their wait before this one ends. So the
  // waiters queue up in the order of `i`, and the aborts are dealt with before the lock is let go.
  const auto settle = [&] { one_by_one.spawn(sleep_for(0ms)).wait(); };
  Locked<std::vector<int>> order;
  std::vector<Task<>> waiters;
  {
    auto held = run(order.lock());
    EXPECT_FALSE(order.try_lock());
    for (int i = 0; i < 5; ++i) {
      waiters.push_back(one_by_one.spawn([](Locked<std::vector<int>>& order, int i) -> Awaitable<> {
        (co_await order.lock())->push_back(i);
      }(order, i)));
    }
    settle();
    waiters[0].abort();
    waiters[2].abort();
    settle();
    EXPECT_TRUE(held->empty());
  }
  for (Task<>& waiter : waiters) waiter.wait();
  EXPECT_EQ(*run(order.lock()), (std::vector{1, 3, 4}));
}

TEST_F(Tools, a_value_left_half_changed_stays_locked_away) {
  Guarded<int> value(1);
  // This access ends without an exception, so the value stays usable. The next one is destroyed
  // while an exception unwinds, and from then on `lock` throws the text it is given as an
  // `EngineError`.
  EXPECT_EQ(*value.lock("broken"), 1);
  EXPECT_THROW(
      {
        auto access = value.lock("broken");
        *access = 2;
        throw std::runtime_error("half way");
      },
      std::runtime_error);
  try {
    value.lock("Video state failed");
    FAIL();
  } catch (const EngineError& error) {
    EXPECT_STREQ(error.what(), "Video state failed");
  }
}

TEST_F(Tools, a_race_takes_one_item_and_leaves_the_others) {
  auto left = make_queue<int>(4);
  auto right = make_queue<int>(4);
  left.sender.try_send(1);
  right.sender.try_send(2);
  const auto first = run(race(left.receiver, right.receiver));
  EXPECT_EQ(std::get<0>(first), 1);
  // The side that lost still has its item. `left` is now empty but open, so in the next race the
  // timer alone can win.
  EXPECT_EQ(right.receiver.try_take(), 2);
  At soon = after(1ms);
  EXPECT_EQ(run(race(left.receiver, soon)).index(), 1u);
}

TEST_F(Tools, a_race_passes_over_what_is_switched_off) {
  auto ended = make_queue<int>(1);
  ended.sender = {};
  auto open = make_queue<int>(1);
  open.sender.try_send(5);
  const StopFlag raised;
  raised.raise();
  Task<int> none;
  Answer<int> no_question;
  // An ended queue is ready with `nullopt` again and again, so a loop has to switch it off, as the
  // first pass does here. The empty task, the empty answer and the switched-off flag do not win,
  // though the flag is raised.
  for (const bool fair : {false, true}) {
    for (bool is_open = true; is_open;) {
      const auto ready = fair ? run(race_fairly(when(is_open, ended.receiver), none, no_question, when(false, raised)))
                              : run(race(when(is_open, ended.receiver), none, no_question, when(false, raised)));
      ASSERT_EQ(ready.index(), 0u);
      is_open = std::get<0>(ready).has_value();
    }
  }
  ended.receiver = {};
  EXPECT_EQ(std::get<3>(run(race(ended.receiver, when(false, after(0s)), none, open.receiver))), 5);
  EXPECT_EQ(run(race(none, when(false, after(0s)), when(true, none), when(true, after(1ms)))).index(), 3u);
}

TEST_F(Tools, a_fair_race_serves_every_busy_source) {
  auto left = make_queue<int>(100);
  auto right = make_queue<int>(100);
  for (int i = 0; i < 100; ++i) {
    left.sender.try_send(0);
    right.sender.try_send(1);
  }
  std::size_t served[2] = {};
  // Each queue holds 100 items and 100 are taken in all, so both sides are ready in every race and
  // neither wins because the other is empty.
  for (int i = 0; i < 100; ++i) ++served[run(race_fairly(left.receiver, right.receiver)).index()];
  EXPECT_GT(served[0], 20u);
  EXPECT_GT(served[1], 20u);
}

/// Many senders, and receivers that keep giving up and coming back, on two runtimes: whatever is sent arrives once.
TEST_F(Tools, nothing_is_lost_between_races_deadlines_and_aborts) {
  constexpr int senders = 4;
  constexpr int each = 3000;
  const Runtime other({"other", 2});
  auto ends = make_queue<int>(8);
  std::atomic<long> sum = 0;
  std::atomic<int> received = 0;

  std::vector<Task<>> sending;
  for (int i = 0; i < senders; ++i) {
    sending.push_back(other.spawn([](QueueSender<int> sender) -> Awaitable<> {
      for (int item = 1; item <= each; ++item) {
        // Every third item goes with a deadline. A send that runs out of time leaves `copy` as it
        // was, so the loop sends the same number again.
        if (item % 3 == 0) {
          int copy = item;
          while (co_await sender.send_within(50us, copy) != Sent::yes) {
          }
        } else {
          co_await sender.send(item);
        }
      }
    }(ends.sender)));
  }
  // The test's own sender has to go, or the queue would stay open after the last sending task and
  // the receiver would never see the end.
  ends.sender = {};

  auto receiving =
      runtime_.spawn([](QueueReceiver<int>& queue, std::atomic<long>& sum, std::atomic<int>& received) -> Awaitable<> {
        const auto count = [&](int item) {
          sum += item;
          ++received;
        };
        while (true) {
          auto ready = co_await race_fairly(queue, after(20us));
          if (ready.index() == 0) {
            if (!std::get<0>(ready)) co_return;
            count(*std::get<0>(ready));
          }
          // Two layers: the outer is empty when the deadline came first, the inner when the queue
          // has ended.
          if (const auto item = co_await within(20us, queue.receive())) {
            if (!*item) co_return;
            count(**item);
          }
        }
      }(ends.receiver, sum, received));
  receiving.wait().value();
  for (Task<>& task : sending) task.wait().value();
  EXPECT_EQ(received, senders * each);
  // 4 * 3000 * 3001 / 2 = 18006000. The count above shows a lost or doubled item; the sum also
  // shows one that took another's place.
  EXPECT_EQ(sum, static_cast<long>(senders) * each * (each + 1) / 2);
}

TEST_F(Tools, a_socket_stays_in_this_process) {
  using boost::asio::ip::tcp;
  using boost::asio::ip::udp;
  const auto before = inherited_sockets();
  tcp::acceptor listener(runtime_.executor());
  tcp::socket stream(runtime_.executor());
  udp::socket datagrams(runtime_.executor());
  EXPECT_FALSE(open_socket(listener, tcp::v4()));
  EXPECT_FALSE(open_socket(stream, tcp::v4()));
  EXPECT_FALSE(open_socket(datagrams, udp::v4()));
  EXPECT_EQ(inherited_sockets(), before);

  const auto taken = stream.native_handle();
  // A second open gives an error and leaves the descriptor as it was.
  EXPECT_TRUE(open_socket(stream, tcp::v4()));
  EXPECT_EQ(stream.native_handle(), taken);

  // The listener was never bound, so the system picks its port here. `connect` succeeds without an
  // `accept`, because the backlog takes the connection.
  listener.listen();
  stream.connect({boost::asio::ip::address_v4::loopback(), listener.local_endpoint().port()});
  EXPECT_EQ(stream.remote_endpoint().port(), listener.local_endpoint().port());
}

}  // namespace
}  // namespace zelto::async
