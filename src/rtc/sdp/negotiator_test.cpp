/*
 * Takes two negotiators through a whole exchange with data channels alone, and at each stage tries
 * calls that come too early, too late or with the wrong description.
 */
#include "rtc/sdp/negotiator.hpp"

#include <gtest/gtest.h>

namespace zelto::rtc {
namespace {

Negotiator negotiator(std::uint8_t name) {
  MediaEngine engine;
  engine.register_default_codecs();
  LocalParameters local;
  local.transport.ufrag = "user";
  local.transport.password = "0123456789abcdefghijkl";
  // Sets the first byte and leaves the rest zero, which is enough to tell the fingerprints of the
  // two sides apart.
  local.transport.fingerprints = {Digest{name}};
  return {engine, local};
}

TEST(Negotiator, takes_one_offer_and_one_answer_in_their_order) {
  Negotiator viewer = negotiator(1);
  Negotiator host = negotiator(2);
  EXPECT_FALSE(viewer.create_offer()) << "of nothing";
  EXPECT_FALSE(host.create_answer()) << "to nothing";

  viewer.add_data_channels();
  const auto offer = viewer.create_offer().value();
  SessionDescription changed = offer;
  ++changed.session_id;
  EXPECT_FALSE(viewer.set_local(changed));
  EXPECT_TRUE(viewer.set_local(offer));
  EXPECT_FALSE(viewer.create_offer());
  EXPECT_FALSE(viewer.create_answer());

  // The refusal leaves the role open, so the proper offer is still taken on the next line.
  EXPECT_FALSE(host.set_remote({})) << "holds nothing";
  EXPECT_TRUE(host.set_remote(offer));
  EXPECT_FALSE(host.set_remote(offer));
  EXPECT_FALSE(host.create_offer());
  const auto answer = host.create_answer().value();
  // Creating the answer settles nothing; the host's agreement comes with set_local.
  EXPECT_FALSE(host.agreement());
  EXPECT_TRUE(host.set_local(answer));
  EXPECT_TRUE(host.agreement());

  EXPECT_FALSE(viewer.set_remote({})) << "does not follow the offer";
  EXPECT_TRUE(viewer.set_remote(answer)) << "a wrong answer leaves room for the right one";
  EXPECT_FALSE(viewer.set_remote(answer));
  EXPECT_EQ(viewer.agreement()->peer_fingerprint, Digest{2});
  // Exactly one side may begin the DTLS handshake, or both would wait or both would start.
  EXPECT_NE(viewer.agreement()->begins_dtls, host.agreement()->begins_dtls);
}

}  // namespace
}  // namespace zelto::rtc
