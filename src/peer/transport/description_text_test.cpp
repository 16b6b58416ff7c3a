#include "peer/transport/description_text.hpp"

#include <gtest/gtest.h>

#include "peer/transport/transport_error.hpp"

namespace zelto::peer {
namespace {

TEST(DescriptionText, counts_candidates) {
  EXPECT_EQ(summarize_ice_candidates("v=0\r\n"
                                     "a=candidate:1 1 udp 9 10.0.0.1 5000 typ host\r\n"
                                     "a=candidate:2 1 udp 8 1.2.3.4 5000 typ srflx raddr 10.0.0.1 rport 5000\n"
                                     "a=candidate:3 1 TCP 7 1.2.3.5 5000 typ relay raddr 0.0.0.0 rport 0\r\n"
                                     "a=candidate:4 1 sctp 7 1.2.3.5 5000 typ prflx\n"
                                     " a=candidate:5 1 udp 9 10.0.0.1 5000 typ host\n"
                                     "a=candidate:6 typ"),
            "host 1, srflx 1, relay 1, prflx 1 (udp 2, tcp 1)");
}

std::string digest_text(std::string_view group, std::size_t count = 32) {
  std::string text = "a=fingerprint:sha-256 ";
  for (std::size_t i = 0; i < count; ++i) text.append(i > 0 ? ":" : "").append(group);
  return text;
}

TEST(DescriptionText, promises_one_certificate) {
  Digest expected;
  expected.fill(0xab);
  const std::string line = digest_text("aB");
  for (const std::string& text : {line, "v=0\r\n" + line + "\r\n", line + "\n" + line + "\na=setup:active\n"}) {
    EXPECT_EQ(sdp_dtls_fingerprint_sha256(text), expected) << text;
  }
  const std::string cases[] = {"",
                               "v=0\n",
                               "a=fingerprint:sha-1 ab:cd\n" + line,
                               "a=fingerprint:SHA-256 " + line.substr(22),
                               line + " ",
                               line + "\n" + digest_text("cd"),
                               digest_text("00"),
                               digest_text("ag"),
                               digest_text("a"),
                               digest_text("abc"),
                               digest_text("ab", 31),
                               digest_text("ab", 33)};
  for (const std::string& text : cases) EXPECT_THROW(sdp_dtls_fingerprint_sha256(text), TransportError) << text;
}

}  // namespace
}  // namespace zelto::peer
