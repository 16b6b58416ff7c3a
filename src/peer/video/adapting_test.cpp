/*
 * Holds the pacer, the rate controller and the quality choice to exact numbers, with times and
 * reports made up by the tests, so nothing sleeps. The fixture writes the viewer's reports by
 * hand, while SimulatedLine gets them from a queue and a real VideoReportState. State carries on
 * within a test: many expectations depend on the calls before them, and their order must stay.
 * Path rates are bytes a second, but the bit rates given to the encoder are bits a second.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <deque>

#include "peer/video/video_pacer.hpp"
#include "peer/video/video_quality.hpp"
#include "peer/video/video_rate_controller.hpp"

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;

// The clock's epoch. SimulatedLine takes its pauses from the time since the epoch, so starting
// here also fixes where the first pause falls.
const Instant start{};

TEST(VideoPacer, lets_a_burst_through_and_spreads_the_rest) {
  VideoPacer pacer(start);
  // An empty answer means that the packet may go, and it is counted as sent. That is why equal
  // calls at the same instant get another answer the ninth time.
  for (int i = 0; i < 8; ++i) EXPECT_FALSE(pacer.delay_for_send(start, 1212));
  // Nine packets are 10'908 bytes. The wait fits a burst of 10'000 bytes at 500'000 bytes a
  // second: the 908 bytes beyond it take 1816 us.
  EXPECT_EQ(pacer.delay_for_send(start, 1212), 1816us);
  EXPECT_TRUE(pacer.delay_for_send(start + 1700us, 1212));
  EXPECT_FALSE(pacer.delay_for_send(start + 1816us, 1212));
  // At 500'000 bytes a second 10 bytes would take only 20 us, so the 50 us come from the lower
  // bound.
  EXPECT_EQ(pacer.delay_for_send(start + 1816us, 10), 50us) << "no wait is shorter";
}

TEST(VideoPacer, sends_any_picture_within_its_time) {
  VideoPacer pacer(start);
  pacer.on_feedback(start, 1'200'000);
  Instant now = start;
  for (int i = 0; i < 1000; ++i) {
    while (const auto wait = pacer.delay_for_send(now, 1200)) now += *wait;
  }
  // These are 1.2 MB. Sending them in 1.1 to 1.2 s means a pace of 1'000'000 to about 1'091'000
  // bytes a second, somewhat below the figure fed back.
  EXPECT_GT(now - start, 1100ms);
  EXPECT_LE(now - start, 1200ms);
}

TEST(VideoPacer, believes_what_has_arrived) {
  VideoPacer pacer(start);
  pacer.on_feedback(start, 100'000);
  while (!pacer.delay_for_send(start, 1000)) continue;
  // The burst is used up before this, so the next packet has to wait. A delivery of 2'000'000
  // doubles to a rate of 4'000'000, at which 1000 bytes take 250 us; the wait must be counted at
  // the new rate, not the old one.
  pacer.on_delivery(start, 2'000'000);
  EXPECT_EQ(pacer.rate(), 4'000'000) << "and tries more";
  EXPECT_LT(pacer.delay_for_send(start, 1000), 600us) << "also for the picture that is on its way";
}

TEST(VideoPacer, grows_when_key_frames_get_through_and_shrinks_when_not) {
  VideoPacer pacer(start);
  const auto rate_at = [&](Duration time) {
    pacer.on_feedback(start + time, 1000);
    return pacer.rate();
  };
  // A key frame that nobody asks to have repeated for 1.5 s counts as arrived and multiplies the
  // rate by four. It does so once, so the rate is still the same at 10 s.
  pacer.on_keyframe_sent(start);
  EXPECT_EQ(rate_at(1499ms), 500'000);
  EXPECT_EQ(rate_at(1500ms), 2'000'000);
  EXPECT_EQ(rate_at(10s), 2'000'000);

  pacer.on_keyframe_sent(start + 10s);
  pacer.on_keyframe_request(start + 10s + 800ms);
  EXPECT_EQ(rate_at(11s), 2'000'000) << "this one was asked for before the last one could arrive";
  // One millisecond more than above, and the request counts as a loss: 2'000'000 falls to a third.
  pacer.on_keyframe_request(start + 10s + 801ms);
  EXPECT_NEAR(rate_at(11s), 666'667, 1);

  pacer.on_delivery(start + 11s, 1'000'000);
  EXPECT_NEAR(rate_at(11s), 666'667, 1) << "what arrived before the loss counts no more";

  // From here the rate grows by half once a second, 666'667 to 1'000'000 to 1'500'000, and then
  // rests. The step at 16 s is a quarter: 1.25 * 1'500'000 = 1'875'000.
  pacer.set_gradual_growth(true);
  EXPECT_NEAR(rate_at(12s), 1'000'000, 1);
  EXPECT_NEAR(rate_at(12s + 999ms), 1'000'000, 1);
  EXPECT_EQ(rate_at(13s), 1'500'000) << "up to what is known to work";
  EXPECT_EQ(rate_at(15s), 1'500'000);
  EXPECT_EQ(rate_at(16s), 1'875'000) << "five seconds later more is tried";
  // However small the limit, the rate does not go below 75'000.
  pacer.set_limit(1);
  EXPECT_EQ(pacer.rate(), 75'000);
}

TEST(VideoPacer, a_lost_key_frame_lowers_what_is_really_sent) {
  VideoPacer pacer(start);
  pacer.on_delivery(start, 2'000'000);
  // The limit lies far below the 2'000'000 delivered. The loss must be taken from what the limit
  // lets out, 0.7 * 300'000 = 210'000; a cut of the larger figure could stay above the limit and
  // change nothing.
  pacer.set_limit(300'000);
  pacer.set_gradual_growth(true);
  pacer.on_keyframe_sent(start);
  pacer.on_keyframe_request(start + 1s);
  EXPECT_NEAR(pacer.rate(), 210'000, 1);
}

/// Packets on their way to a viewer who reports ten times a second.
class VideoRateControllerTest : public testing::Test {
protected:
  /// Sends so many bytes a second for a while, on a path that takes this long.
  void send(Duration duration, std::size_t rate, Duration way) {
    // Each round is 100 ms: ten packets leave at its start, and one report tells that all of them
    // came. At 1'000'000 bytes a second that is ten times 10'000 bytes and a report of 100'000.
    for (const Instant end = now_ + duration; now_ < end;) {
      for (int i = 0; i < 10; ++i) controller_.on_packet_sent(now_, ++sequence_, rate / 100);
      now_ += 100ms;
      // The packets left 100 ms before now_, and the viewer says it held the newest one for 100
      // ms, so exactly `way` remains as the round trip. now_ itself does not move by `way`, so a
      // report may carry a later time than the packets sent after it.
      controller_.on_report(now_ + way, {.since_newest_packet = 100ms,
                                         .since_previous_report = 100ms,
                                         .received_bytes = static_cast<std::uint32_t>(rate / 10),
                                         .highest_sequence = sequence_});
    }
  }

  Instant now_ = start;
  // Close to the end of 16 bits, so that longer tests pass the wrap: 500 packets lead to 65'500,
  // and 50 more to 14.
  std::uint16_t sequence_ = 65'000;
  VideoRateController controller_{start};
};

TEST_F(VideoRateControllerTest, follows_what_the_path_delivers) {
  EXPECT_FALSE(controller_.has_report());
  // With no queue the estimate is allowed to reach three times what is delivered.
  send(5s, 1'000'000, 20ms);
  EXPECT_EQ(controller_.round_trip(), 20ms);
  EXPECT_EQ(controller_.queue_delay(), 0ms);
  EXPECT_EQ(controller_.bytes_in_flight(), 0u);
  EXPECT_NEAR(controller_.delivered_rate(), 1'000'000, 1);
  EXPECT_NEAR(controller_.estimate(), 3'000'000, 1);

  // The queue is what exceeds the shortest round trip: 171 - 20 = 151 ms. The first cut goes to
  // 1.4 times the delivered rate, and the next, a second later, takes 15 percent: 0.85 * 1'400'000
  // = 1'190'000.
  send(500ms, 1'000'000, 171ms);
  EXPECT_EQ(controller_.queue_delay(), 151ms);
  EXPECT_NEAR(controller_.estimate(), 1'400'000, 1) << "once a second";
  send(1s, 1'000'000, 171ms);
  EXPECT_NEAR(controller_.estimate(), 1'190'000, 1);

  // The queue is gone, but growth waits. After 1.5 s of good reports nothing has changed; after
  // 3.5 s the estimate is higher, though far from its old 3'000'000.
  send(1500ms, 1'000'000, 20ms);
  EXPECT_NEAR(controller_.estimate(), 1'190'000, 1) << "not so soon";
  send(2s, 1'000'000, 20ms);
  EXPECT_GT(controller_.estimate(), 1'250'000);
  EXPECT_LT(controller_.estimate(), 1'600'000);
}

TEST_F(VideoRateControllerTest, knows_a_full_path_by_what_it_loses) {
  // Both shares run through the same controller for two seconds each, so the second also shows
  // that the good reports before it do not hide the loss. Five percent missing is tolerated,
  // fifteen is not.
  for (const auto& [arrives, is_full] : {std::pair{0.95, false}, {0.85, true}}) {
    for (int i = 0; i < 20; ++i) {
      controller_.on_packet_sent(now_, ++sequence_, 10'000);
      now_ += 100ms;
      controller_.on_report(now_, {.since_newest_packet = 100ms,
                                   .since_previous_report = 100ms,
                                   .received_bytes = static_cast<std::uint32_t>(arrives * 10'000),
                                   .highest_sequence = sequence_});
    }
    EXPECT_EQ(controller_.is_full(), is_full) << arrives;
    EXPECT_FALSE(controller_.is_congested()) << "there is no queue that could run empty";
  }
}

TEST_F(VideoRateControllerTest, does_without_numbers_that_are_no_bytes) {
  // Each round sends two packets, but the report only knows the first and claims 6 bytes of its
  // 10'000. Read as bytes, that would be a loss of nearly everything, so only the delay can be
  // used here.
  const auto report = [&](Duration way, int times) {
    for (int i = 0; i < times; ++i) {
      controller_.on_packet_sent(now_, ++sequence_, 10'000);
      controller_.on_packet_sent(now_, ++sequence_, 10'000);  // still on its way
      now_ += 100ms;
      controller_.on_report(now_ + way, {.since_newest_packet = 100ms,
                                         .since_previous_report = 100ms,
                                         .received_bytes = 6,
                                         .highest_sequence = static_cast<std::uint16_t>(sequence_ - 1)});
    }
  };
  report(0ms, 20);
  EXPECT_FALSE(controller_.is_full());
  // 800'000 is the estimate a controller starts with, so the useless byte counts must not have
  // lowered it.
  EXPECT_GE(controller_.estimate(), 800'000);
  report(70ms, 1);
  EXPECT_FALSE(controller_.is_full()) << "it is only late";
  report(160ms, 1);
  EXPECT_TRUE(controller_.is_full());
  EXPECT_FALSE(controller_.is_congested()) << "nobody knows when the queue is empty";
  // A full path may take off a fifth at most here, as there is no delivered rate to fall back on.
  EXPECT_GE(controller_.limit(), 0.8 * 800'000);
}

TEST_F(VideoRateControllerTest, believes_a_slow_path_at_once_and_a_quick_one_soon) {
  send(5s, 1'000'000, 20ms);
  // An eighth of it gets through now, and the rest waits.
  for (int i = 0; i < 3; ++i) {
    // Eight packets of 12'500 bytes leave each round, 1'000'000 bytes a second, but sequence_ only
    // moves on by one. The report thus confirms one of them, and the next round registers the
    // other seven numbers again.
    for (int j = 0; j < 8; ++j) controller_.on_packet_sent(now_, static_cast<std::uint16_t>(sequence_ + j + 1), 12'500);
    ++sequence_;
    now_ += 100ms;
    controller_.on_report(now_ + 200ms, {.since_newest_packet = 100ms,
                                         .since_previous_report = 100ms,
                                         .received_bytes = 12'500,
                                         .highest_sequence = sequence_});
  }
  EXPECT_TRUE(controller_.is_full());
  EXPECT_TRUE(controller_.is_congested());
  // 12'500 bytes in 100 ms are 125'000 a second. The limit goes down to just that so that the
  // queue can empty, while the estimate keeps 1.4 times as much.
  EXPECT_NEAR(controller_.limit(), 125'000, 1);
  EXPECT_NEAR(controller_.estimate(), 1.4 * 125'000, 1);

  // Jumps over the seven numbers that are registered beyond sequence_, or the next packets would
  // be taken for those that wait.
  sequence_ += 100;
  send(4s, 100'000, 20ms);
  EXPECT_FALSE(controller_.is_full());
  EXPECT_LT(controller_.estimate(), 250'000);
  send(2s, 300'000, 20ms);
  EXPECT_GT(controller_.estimate(), 600'000);
}

TEST_F(VideoRateControllerTest, is_not_held_back_for_long_by_a_burst_that_was_lost_in_the_beginning) {
  now_ += 500ms;  // for which the viewer waited
  // 36'000 bytes leave at once, of which the report confirms 25'000, so almost a third is lost.
  for (int i = 0; i < 30; ++i) controller_.on_packet_sent(now_, ++sequence_, 1200);
  now_ += 200ms;
  controller_.on_report(now_ + 40ms, {.since_newest_packet = 10ms,
                                      .since_previous_report = 700ms,
                                      .received_bytes = 25'000,
                                      .highest_sequence = sequence_});
  EXPECT_TRUE(controller_.is_full());
  // The time must count from the sending and not from the previous report: 25'000 bytes in 240 ms
  // are about 104'000 a second, and 1.4 times that is about 146'000. Over the 700 ms of the report
  // it would be only about 36'000 a second.
  EXPECT_GE(controller_.estimate(), 140'000) << "it came in 240 ms";
  while (now_ < start + 6s) send(100ms, static_cast<std::size_t>(controller_.limit()), 40ms);
  // The loop above sends just what the limit allows, so the estimate has to climb out by itself,
  // without a sender that tries more.
  EXPECT_GE(controller_.estimate(), 250'000);
}

/// With each report a picture has just left, and the small one before it was all that there was to carry.
TEST_F(VideoRateControllerTest, an_idle_path_is_not_taken_for_a_slow_one) {
  send(3s, 200'000, 40ms);
  const double before = controller_.limit();
  for (int i = 0; i < 10; ++i) {
    const std::uint16_t arrived = ++sequence_;
    controller_.on_packet_sent(now_, arrived, 1000);
    now_ += 100ms;
    // These six leave 10 ms before the report arrives and are not confirmed by it. They come to
    // 6000 bytes on their way, which must not look like a queue.
    for (int j = 0; j < 6; ++j) controller_.on_packet_sent(now_, ++sequence_, 1000);
    // After the first round a report covers the six packets of the round before and the small one,
    // 7000 bytes. That is 70'000 a second where 200'000 went before, but it was everything sent,
    // so the limit may not follow it down.
    controller_.on_report(
        now_ + 10ms,
        {.since_previous_report = 100ms, .received_bytes = i == 0 ? 1000u : 7000u, .highest_sequence = arrived});
  }
  EXPECT_GE(controller_.limit(), before);
}

TEST_F(VideoRateControllerTest, a_path_that_stands_still_for_a_moment_is_not_slow_for_long) {
  send(3s, 500'000, 20ms);
  auto newest = sequence_;
  // Each round sends 50 packets, and the reports confirm 45, 5 and 95 of them. The middle one
  // alone would mean 50'000 bytes a second; all three together are 145 of 150, nearly the full
  // 500'000.
  for (const std::uint16_t packets : {45, 5, 95}) {
    for (int i = 0; i < 50; ++i) controller_.on_packet_sent(now_, ++sequence_, 1000);
    newest += packets;
    now_ += 100ms;
    controller_.on_report(now_ + 200ms, {.since_newest_packet = 100ms,
                                         .since_previous_report = 100ms,
                                         .received_bytes = packets * 1000u,
                                         .highest_sequence = newest});
  }
  EXPECT_GE(controller_.estimate(), 500'000);
}

TEST_F(VideoRateControllerTest, knows_a_late_report_from_late_packets) {
  const auto report = [&](Duration way, Duration way_back) {
    controller_.on_packet_sent(now_, ++sequence_, 1000);
    // The viewer's clock is 70 s ahead of the sender's. Only differences between two such times
    // can be used, and the constant offset must not show up as delay.
    const auto elapsed = std::chrono::duration_cast<std::chrono::milliseconds>(now_ + way - start).count() + 70'000;
    controller_.on_report(now_ + way + way_back, {.version2 = true,
                                                  .elapsed_ms = static_cast<std::uint32_t>(elapsed),
                                                  .since_previous_report = 100ms,
                                                  .highest_sequence = sequence_});
    now_ += 1s;
    return controller_.queue_delay();
  };
  EXPECT_EQ(report(20ms, 20ms), 0ms);
  // The report took 280 ms longer, but the viewer's clock shows that the packet did not. Below it
  // is the packet that takes 100 ms more, and that does count.
  EXPECT_EQ(report(20ms, 300ms), 0ms);
  EXPECT_EQ(report(120ms, 20ms), 100ms);
  // The last report took 140 ms both ways. What is kept is the shortest round trip, 20 + 20 ms.
  EXPECT_EQ(controller_.round_trip(), 40ms);
}

TEST_F(VideoRateControllerTest, ignores_reports_on_packets_that_it_does_not_know) {
  send(100ms, 1'000'000, 0ms);
  // The newest packet is 65'010, so 7 lies 533 ahead across the wrap and was never sent. Taken
  // seriously, the report would mean a delay of about ten seconds.
  controller_.on_report(now_ + 10s, {.highest_sequence = 7});
  EXPECT_EQ(controller_.queue_delay(), 0ms);
}

TEST_F(VideoRateControllerTest, a_still_screen_says_nothing_about_the_path) {
  send(2s, 1'000'000, 20ms);
  const double estimate = controller_.estimate();
  for (int second = 1; second < 70; ++second) {
    controller_.on_report(now_ + second * 1s + 20ms,
                          {.since_newest_packet = std::min<Duration>(second * 1s + 100ms, 65'535ms),
                           .since_previous_report = 1s,
                           .highest_sequence = sequence_});
  }
  EXPECT_EQ(controller_.queue_delay(), 0ms);
  EXPECT_NEAR(controller_.delivered_rate(), 1'000'000, 1);
  EXPECT_GE(controller_.estimate(), estimate);
}

TEST_F(VideoRateControllerTest, a_viewer_that_falls_silent_gets_less) {
  // Before the first report even an hour of silence changes nothing.
  controller_.on_silence(start + 1h);
  EXPECT_EQ(controller_.estimate(), 800'000) << "it may not know of reports";
  send(100ms, 100'000, 0ms);
  const double estimate = controller_.estimate();
  const Instant last = now_;
  controller_.on_silence(last + 2999ms);
  EXPECT_EQ(controller_.estimate(), estimate);
  controller_.on_silence(last + 3s);
  // Silence halves the estimate at 3 s, and one second later it is too soon for the next cut. The
  // ten calls below, two seconds apart, end at the floor of 75'000.
  controller_.on_silence(last + 4s);
  EXPECT_EQ(controller_.estimate(), estimate / 2);
  for (int i = 0; i < 10; ++i) controller_.on_silence(last + 5s + i * 2s);
  EXPECT_EQ(controller_.estimate(), 75'000);
}

/// A screen that moves all the time, on a line with a queue in front of it.
class SimulatedLine {
public:
  explicit SimulatedLine(Duration longest_queue) : longest_queue_(longest_queue) {}

  /// Bytes a second. Nothing moves in the last `still` of every 1.5 seconds. Tells the lowest estimate.
  double carry(Duration duration, double rate, Duration still = 0ms) {
    constexpr Duration step = 10ms;
    constexpr double seconds = 0.01, pictures = 0.6;  // the share of what is allowed
    double lowest = controller_.estimate();
    for (const Instant end = now_ + duration; now_ < end; now_ += step) {
      // What is left below one packet stays in to_send_ for the next step, so low rates are kept
      // exactly too.
      for (to_send_ += pictures * controller_.limit() * seconds; to_send_ >= packet; to_send_ -= packet) {
        controller_.on_packet_sent(now_, ++sequence_, packet);
        // A packet that would wait too long is dropped here, but the controller has already been
        // told of it and sees a loss. At 250'000 bytes a second and 200 ms the queue takes 50
        // packets. One filled at 2'500'000 may hold 500, which then need 2 s after a fall to a
        // tenth.
        const double wait = static_cast<double>(queue_.size() * packet) / rate;
        if (wait < std::chrono::duration<double>(longest_queue_).count()) queue_.push_back(sequence_);
      }
      const bool moves = now_.time_since_epoch() % 1500ms < 1500ms - still;
      for (to_carry_ += moves ? rate * seconds : 0; to_carry_ >= packet && !queue_.empty(); to_carry_ -= packet) {
        viewer_.on_packet(now_, queue_.front(), packet - 12);
        queue_.pop_front();
      }
      // An idle line must not save up capacity, or it would carry a burst faster than its rate
      // later.
      to_carry_ = std::min<double>(to_carry_, packet);
      if (const auto report = viewer_.next_video_report(now_, true)) controller_.on_report(now_, *report);
      // The minimum begins with the estimate on entry and covers every step, so a short dip fails
      // the test even if the estimate recovers.
      lowest = std::min(lowest, controller_.estimate());
    }
    return lowest;
  }

  double estimate() const { return controller_.estimate(); }
  double limit() const { return controller_.limit(); }

private:
  static constexpr std::size_t packet = 1000;
  const Duration longest_queue_;
  Instant now_ = start;
  std::uint16_t sequence_ = 0;
  double to_send_ = 0, to_carry_ = 0;
  std::deque<std::uint16_t> queue_;
  VideoRateController controller_{start};
  wire::VideoReportState viewer_{start};
};

TEST(VideoRateController, follows_lines_that_change) {
  for (const Duration longest_queue : {50ms, 200ms, 1000ms}) {
    SCOPED_TRACE(longest_queue / 1ms);
    SimulatedLine line(longest_queue);
    line.carry(10s, 2'500'000);
    EXPECT_GE(line.estimate(), 2'500'000);
    // Two seconds after a fall to a tenth the estimate may be at most twice the new rate. Then it
    // has to stay near it without sinking below 80 percent, and the quick line has to be found
    // again.
    line.carry(2s, 250'000);
    EXPECT_LE(line.estimate(), 500'000);
    line.carry(10s, 250'000);
    EXPECT_GE(line.estimate(), 200'000);
    line.carry(15s, 2'500'000);
    EXPECT_GE(line.estimate(), 1'250'000);
  }
}

/// The next picture is a key frame, and a large one would stand in the way of all others.
TEST(VideoRateController, knows_at_once_what_a_line_carries_that_fell) {
  for (const Duration longest_queue : {50ms, 200ms, 1000ms}) {
    SimulatedLine line(longest_queue);
    line.carry(10s, 2'500'000);
    // Only 200 ms are given, and the limit is checked, since it reacts sooner than the estimate
    // and decides what is sent.
    line.carry(200ms, 125'000);
    EXPECT_LE(line.limit(), 150'000) << longest_queue / 1ms;
  }
}

TEST(VideoRateController, learns_soon_that_a_line_has_become_quick) {
  for (const Duration longest_queue : {100ms, 200ms, 500ms, 1000ms}) {
    SimulatedLine line(longest_queue);
    line.carry(15s, 150'000);
    line.carry(10s, 2'500'000);
    EXPECT_GE(line.estimate(), 1'250'000) << longest_queue / 1ms;
  }
}

TEST(VideoRateController, a_line_that_stands_still_again_and_again_is_not_slow) {
  for (const Duration still : {100ms, 200ms, 300ms}) {
    SimulatedLine line(1s);
    line.carry(10s, 1'000'000);
    // With 300 ms of each 1.5 s still, the line carries 800'000 bytes a second on average. Half of
    // that is the least allowed at any time.
    EXPECT_GE(line.carry(60s, 1'000'000, still), 400'000) << still / 1ms;
  }
}

TEST(VideoQuality, bit_rates_come_from_a_ladder) {
  // The choice is the highest step that does not exceed the rate, so 2'400'000 gives 1'800'000.
  // Below the ladder the lowest step, 300'000, remains, and `most` caps the result.
  const struct {
    double rate;
    std::uint32_t most, chosen;
  } cases[] = {{0, 4'000'000, 300'000},
               {179'999, 4'000'000, 300'000},
               {300'000, 4'000'000, 300'000},
               {550'000, 4'000'000, 550'000},
               {2'400'000, 4'000'000, 1'800'000},
               {5'000'000, 4'000'000, 4'000'000},
               {11'999'999, 12'000'000, 9'000'000},
               {20'000'001, 20'000'000, 20'000'000}};
  for (const auto& [rate, most, chosen] : cases) EXPECT_EQ(bitrate_ladder_step(rate, most), chosen) << rate;
}

TEST(VideoQuality, sizes_follow_the_path) {
  constexpr VideoSize uhd{3840, 2160}, mid{1280, 720}, low{960, 540};
  // Going up needs more than staying, so a rate in between does not make the size flip: the full
  // size is kept down to 350'000 but regained only from 550'000. A round trip of 120 ms raises
  // both bounds, the upper one to 700'000.
  const struct {
    VideoSize native, current;
    double rate;
    Duration round_trip;
    VideoSize chosen;
  } cases[] = {
      {uhd, uhd, 80'000, 0ms, low},
      {uhd, low, 109'999, 0ms, low},
      {uhd, low, 200'000, 0ms, mid},
      {uhd, mid, 549'999, 119ms, mid},
      {uhd, mid, 550'000, 119ms, uhd},
      {uhd, mid, 699'999, 120ms, mid},
      {uhd, mid, 700'000, 120ms, uhd},
      {uhd, uhd, 350'000, 0ms, uhd},
      {uhd, uhd, 349'999, 0ms, mid},
      {uhd, uhd, 449'999, 120ms, mid},
      {{1080, 1920}, {1080, 1920}, 100'000, 0ms, {720, 1280}},
      {{800, 600}, {800, 600}, 100'000, 0ms, {800, 600}},
      {{800, 600}, {800, 600}, 80'000, 0ms, {720, 540}},
      {{4000, 20}, {4000, 20}, 80'000, 0ms, {960, 16}},
  };
  // The box turns with an upright screen, pictures are never enlarged, and no side gets below 16:
  // 4000x20 scaled to a width of 960 would be under 5 high.
  for (const auto& [native, current, rate, round_trip, chosen] : cases) {
    const VideoSize size = choose_encode_size(native, current, rate, round_trip);
    EXPECT_EQ(size, chosen) << native.width << " from " << current.width << " at " << rate << ": " << size.width << "x"
                            << size.height;
  }
}

TEST(VideoQuality, pictures_have_the_shape_of_the_display) {
  const struct {
    VideoSize display, most, size;
  } cases[] = {
      {{3840, 2160}, {1920, 1080}, {1920, 1080}}, {{1366, 768}, {1280, 720}, {1280, 718}},
      {{1080, 1920}, {1280, 720}, {404, 720}},    {{801, 601}, {1280, 720}, {800, 600}},
      {{5000, 10}, {1280, 720}, {1280, 16}},
  };
  // Sides are rounded down to even numbers: 768 * 1280 / 1366 is 719.6 and becomes 718. Here the
  // box does not turn, so 1080x1920 gets a width of 405, made 404, at a height of 720.
  for (const auto& [display, most, size] : cases) {
    EXPECT_EQ(size_within(display, most), size) << display.width << "x" << display.height;
  }
}

TEST(VideoQuality, changes_in_few_steps) {
  EXPECT_EQ(VideoQuality(start, {1280, 720}, false).bit_rate(), 1'800'000u);
  EXPECT_EQ(VideoQuality(start, {1920, 1080}, true).bit_rate(), 1'800'000u);
  VideoQuality quality(start, {1920, 1080}, false);
  EXPECT_EQ(quality.bit_rate(), 4'000'000u);

  // Bit rates rise one step per 500 ms but fall at once when the path cannot carry them: 1'300'000
  // bytes are 10.4 Mbit and keep 9 Mbit, 1'000'000 are 8 Mbit and do not. A smaller size comes a
  // second after the lower bit rate.
  const struct {
    Duration time;
    VideoMode mode;
    double path_rate;
    std::uint32_t bit_rate;
    VideoSize size;
  } steps[] = {
      {0ms, VideoMode::automatic, 1'000'000, 4'000'000, {1920, 1080}},
      {499ms, VideoMode::automatic, 3'000'000, 4'000'000, {1920, 1080}},
      {500ms, VideoMode::automatic, 3'000'000, 6'000'000, {1920, 1080}},
      {1s, VideoMode::automatic, 3'000'000, 9'000'000, {1920, 1080}},
      {2s, VideoMode::automatic, 1'300'000, 9'000'000, {1920, 1080}},
      {2s + 1ms, VideoMode::automatic, 1'000'000, 4'000'000, {1920, 1080}},
      {3s, VideoMode::automatic, 300'000, 1'200'000, {1920, 1080}},
      {4s, VideoMode::automatic, 300'000, 1'200'000, {1280, 720}},
      {5s, VideoMode::speed, 3'000'000, 4'000'000, {1280, 720}},
      {6s, VideoMode::quality, 1'000'000, 6'000'000, {1920, 1080}},
      {10s, VideoMode::quality, 100'000, 550'000, {1920, 1080}},
  };
  for (const auto& [time, mode, path_rate, bit_rate, size] : steps) {
    // The first step reports a change even though nothing differs, so a caller gets settings to
    // begin with.
    const bool differs = bit_rate != quality.bit_rate() || size != quality.size() || time == 0ms;
    EXPECT_EQ(quality.step(start + time, mode, {.rate = path_rate}), differs) << time.count();
    EXPECT_EQ(quality.bit_rate(), bit_rate) << time.count();
    EXPECT_EQ(quality.size(), size) << time.count();
  }
}

TEST(VideoQuality, a_slow_path_gets_the_whole_size_with_fewer_bits) {
  constexpr VideoSize native{1920, 1080}, small{960, 540};
  VideoQuality quality(start, native, false);
  EXPECT_TRUE(quality.saves_bits()) << "nothing is known of the path";
  // Saving bits begins at once on a slow path but ends late: from 2 s it still holds at 61 s and
  // is over at 65 s. The second time, from 66 s, it lasts longer and still holds after 84 s.
  // Meanwhile the size stays whole down to rates that would otherwise shrink it.
  const struct {
    Duration time;
    PathState path;
    bool saves_bits;
    VideoSize size;
  } steps[] = {
      {0s, {.rate = 500'000, .round_trip = 50ms}, false, native},
      {1s, {.rate = 3'000'000, .is_full = true}, false, native},
      {2s, {.rate = 150'000, .is_full = true}, true, native},
      {6s, {.rate = 110'000}, true, native},
      {10s, {.rate = 75'000}, true, small},
      {14s, {.rate = 100'000}, true, small},
      {18s, {.rate = 110'000}, true, native},
      {61s, {.rate = 3'000'000}, true, native},
      {65s, {.rate = 3'000'000}, false, native},
      {66s, {.rate = 150'000, .is_full = true}, true, native},
      {150s, {.rate = 3'000'000}, true, native},
      {190s, {.rate = 3'000'000}, false, native},
  };
  for (const auto& [time, path, saves_bits, size] : steps) {
    quality.step(start + time, VideoMode::automatic, path, true);
    EXPECT_EQ(quality.saves_bits(), saves_bits) << time / 1ms;
    EXPECT_EQ(quality.size(), size) << time / 1ms;
  }
}

TEST(VideoQuality, another_screen_is_as_large_as_the_path_allows) {
  constexpr VideoSize screen{1920, 1080}, other{2560, 1440}, reduced{1280, 720};
  for (const auto& [path_rate, size] : {std::pair{3'000'000.0, other}, {300'000.0, reduced}}) {
    VideoQuality quality(start, screen, false);
    quality.step(start, VideoMode::automatic, {.rate = 1'000'000});
    // The new screen gets its size at once, without the second that a shrinking picture waits in
    // steps, and the bit rate stays as it was.
    quality.change_screen(other, {.rate = path_rate});
    EXPECT_EQ(quality.size(), size) << path_rate;
    EXPECT_EQ(quality.bit_rate(), 4'000'000u);
  }
}

}  // namespace
}  // namespace zelto::peer
