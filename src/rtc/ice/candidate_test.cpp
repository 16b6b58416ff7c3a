/*
 * Checks parse_candidate against a table of lines with the usability expected of each, then writes
 * one candidate with to_line and reads it back. The table holds usable lines, well-formed ones
 * that this side has no use for, and broken ones.
 */
#include "rtc/ice/candidate.hpp"

#include <gtest/gtest.h>

#include "rtc/ice/virtual_network_test.hpp"

namespace zelto::rtc::ice {
namespace {

TEST(Candidate, reads_the_lines_of_browsers_and_ignores_what_is_of_no_use) {
  const std::pair<const char*, Usability> cases[] = {
      {"candidate:1 1 udp 2130706431 192.168.1.2 5000 typ host", Usability::usable},
      {"a=candidate:842163049 1 UDP 1677729535 203.0.113.7 40000 typ srflx raddr 10.0.0.1 rport 5000 generation 0 "
       "ufrag abcd network-cost 999\r\n",
       Usability::usable},
      {"candidate:1 1 udp 1 2001:db8::1 5000 typ relay raddr :: rport 0", Usability::usable},
      {"", Usability::ignored},
      {"a=end-of-candidates", Usability::ignored},
      {"candidate:1 1 udp 1 4f3a2b1c-aaaa-bbbb-cccc-0123456789ab.local 5000 typ host", Usability::ignored},
      {"candidate:1 2 udp 1 192.168.1.2 5000 typ host", Usability::ignored},
      {"candidate:1 1 tcp 1 192.168.1.2 9 typ host tcptype active", Usability::ignored},
      {"candidate:1 1 udp 1 192.168.1.2 5000 typ satellite", Usability::ignored},
      {"candidate:1 1 udp 1 0.0.0.0 5000 typ host", Usability::ignored},
      {"candidate:1 1 udp 1 224.0.0.1 5000 typ host", Usability::ignored},
      {"candidate:1 1 udp 1 192.168.1.2 0 typ host", Usability::ignored},
      {"candidat:1 1 udp 1 192.168.1.2 5000 typ host", Usability::malformed},
      {"candidate:1 1 udp 1 192.168.1.2 5000", Usability::malformed},
      {"candidate:1 1 udp 1 192.168.1.2 65536 typ host", Usability::malformed},
      {"candidate:1 1 udp 4294967296 192.168.1.2 5000 typ host", Usability::malformed},
      {"candidate:1 1 udp 1 192.168.1.256 5000 typ host", Usability::malformed},
      {"candidate:1 x udp 1 192.168.1.2 5000 typ host", Usability::malformed},
      {"nonsense", Usability::malformed},
  };
  for (const auto& [line, usability] : cases) EXPECT_EQ(parse_candidate(line).usability, usability) << line;
}

TEST(Candidate, writes_what_it_reads) {
  const Candidate candidate{.type = CandidateType::server_reflexive,
                            .address = endpoint("203.0.113.7", 40000),
                            .priority = priority_of(CandidateType::server_reflexive, 65535),
                            .foundation = "77",
                            .related = endpoint("10.0.0.1", 5000)};
  const std::string line = to_line(candidate);
  // The priority is 100 * 2^24 + 65535 * 256 + 255 = 1694498815.
  EXPECT_EQ(line, "candidate:77 1 udp 1694498815 203.0.113.7 40000 typ srflx raddr 10.0.0.1 rport 5000");
  const Candidate read = parse_candidate(line).candidate;
  // `related` is written but not read back, so it is left out of the comparison.
  EXPECT_EQ(read.type, candidate.type);
  EXPECT_EQ(read.address, candidate.address);
  EXPECT_EQ(read.priority, candidate.priority);
  EXPECT_EQ(read.foundation, candidate.foundation);
  EXPECT_EQ(to_record(candidate, "0", 0, "frag").candidate, line);
  // The candidate has no url, and to_record turns the empty string into an absent field.
  EXPECT_EQ(to_record(candidate, "0", 0, "frag").url, std::nullopt);
}

}  // namespace
}  // namespace zelto::rtc::ice
