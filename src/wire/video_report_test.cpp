/*
 * Checks the record format byte by byte and the timing of reports with instants that the test
 * makes up, so nothing here waits. The format tests build a record, compare or damage it and parse
 * it again. The timing tests feed packets to one VideoReportState and follow its deadline from
 * report to report.
 */
#include "wire/video_report.hpp"

#include <gtest/gtest.h>

#include "base/encoding.hpp"

namespace zelto::wire {
namespace {

using namespace std::chrono_literals;

TEST(VideoReport, crosses_in_both_versions) {
  VideoReport report{.since_newest_packet = 5ms,
                     .since_previous_report = 100ms,
                     .received_bytes = 0x01020304,
                     .highest_sequence = 0xfffe};
  // In order: the sequence, 5 ms, 100 ms as 0x0064 and the byte count, each with its highest byte
  // first.
  const std::string fields = "fffe0005006401020304";
  EXPECT_EQ(to_hex(build_video_report_record(report)), to_hex(as_bytes("zelto-video-report-v1")) + fields);
  EXPECT_EQ(parse_video_report_record(build_video_report_record(report)), report);

  report.version2 = true;
  report.elapsed_ms = 7;
  EXPECT_EQ(to_hex(build_video_report_record(report)), to_hex(as_bytes("zelto-video-report-v2")) + fields + "00000007");
  EXPECT_EQ(parse_video_report_record(build_video_report_record(report)), report);
}

TEST(VideoReport, other_records_are_none) {
  Bytes record = build_video_report_record({.version2 = true});
  // Index 20 is the last byte of the label. With '1' there the label is valid, but 35 bytes are
  // too many for that version.
  record[20] = '1';
  EXPECT_FALSE(parse_video_report_record(record));
  record[20] = '3';
  EXPECT_FALSE(parse_video_report_record(record));
  record[20] = '2';
  EXPECT_TRUE(parse_video_report_record(record));
  // The right length for the first version, under the label of the second.
  record.resize(31);
  EXPECT_FALSE(parse_video_report_record(record));
  record.resize(20);
  EXPECT_FALSE(parse_video_report_record(record));
}

TEST(VideoReport, long_times_are_cut) {
  const auto read = parse_video_report_record(build_video_report_record({.since_newest_packet = 70s}));
  EXPECT_EQ(read->since_newest_packet, 65'535ms);
}

class VideoReportTiming : public testing::Test {
protected:
  const Instant start{};
  VideoReportState state{start};
};

TEST_F(VideoReportTiming, is_quick_while_packets_arrive_and_slow_without) {
  EXPECT_FALSE(state.next_video_report(start + 5s, true)) << "nothing arrived yet";
  EXPECT_FALSE(state.deadline());
  state.on_packet(start + 5s, 65'535, 1000);
  state.on_packet(start + 5s + 10ms, 0, 500);
  // Older than 0, so it adds its bytes but neither the highest sequence nor the arrival time
  // moves.
  state.on_packet(start + 5s + 20ms, 65'534, 100);

  const auto first = state.next_video_report(start + 5s + 30ms, true);
  ASSERT_TRUE(first);
  EXPECT_EQ(first->highest_sequence, 0) << "sequence numbers start again";
  // 1000 + 500 + 100, and 12 bytes of header for each of the three packets.
  EXPECT_EQ(first->received_bytes, 1636u);
  EXPECT_EQ(first->since_newest_packet, 20ms);
  EXPECT_EQ(first->since_previous_report, 5030ms);
  EXPECT_EQ(first->elapsed_ms, 5030u);

  const Instant reported = start + 5s + 30ms;
  EXPECT_EQ(state.deadline(), reported + 1s);
  EXPECT_FALSE(state.next_video_report(reported + 999ms, true));
  EXPECT_TRUE(state.next_video_report(reported + 1s, true));

  state.on_packet(reported + 1s, 65'533, 1);
  // The late packet does not change the highest sequence, but its 13 bytes are news and shorten
  // the wait from 1 s to 100 ms.
  EXPECT_EQ(state.deadline(), reported + 1s + 100ms);
  EXPECT_FALSE(state.next_video_report(reported + 1s + 99ms, true));
  const auto late_packet = state.next_video_report(reported + 1s + 100ms, true);
  ASSERT_TRUE(late_packet);
  EXPECT_EQ(late_packet->highest_sequence, 0);
  EXPECT_EQ(late_packet->received_bytes, 13u);
}

TEST_F(VideoReportTiming, figures_stay_within_their_width) {
  // 50 days are 4,320,000,000 ms; less 2^32 that leaves the 25,032,704 expected below. The five
  // packets add up to more than 32 bits hold, and that count stops at its maximum instead.
  const Instant later = start + 24h * 50;
  for (int i = 0; i < 5; ++i) state.on_packet(later, 1, 1'000'000'000);
  const auto report = state.next_video_report(later, true);
  EXPECT_EQ(report->received_bytes, 4'294'967'295u);
  EXPECT_EQ(report->elapsed_ms, 25'032'704u);
}

}  // namespace
}  // namespace zelto::wire
