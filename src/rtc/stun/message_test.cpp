/*
 * Checks Message and MessageWriter against the published samples, against damaged copies of them
 * and against each other. The samples matter because a mistake shared by reader and writer would
 * pass a mere round trip.
 */
#include "rtc/stun/message.hpp"

#include <gtest/gtest.h>

#include "base/encoding.hpp"

namespace zelto::rtc::stun {
namespace {

// The blanks only set header, id and attributes apart for the eye; they go before decoding.
Bytes hex(std::string_view text) {
  std::string digits(text);
  std::erase(digits, ' ');
  return from_hex(digits).value();
}

// The messages of RFC 5769.
const Bytes sample_request =
    hex("00010058 2112a442 b7e7a701bc34d686fa87dfae 80220010 5354554e207465737420636c69656e74 00240004 6e0001ff"
        "80290008 932ff9b151263b36 00060009 6576746a3a68367659202020 00080014 9aeaa70cbfd8cb56781ef2b5b2d3f249c1b571a2"
        "80280004 e57a3bcf");
const Bytes ipv4_response =
    hex("0101003c 2112a442 b7e7a701bc34d686fa87dfae 8022000b 7465737420766563746f7220 00200008 0001a147e112a643"
        "00080014 2b91f599fd9e90c38c7489f92af9ba53f06be7d7 80280004 c07d4c96");
const Bytes ipv6_response =
    hex("01010048 2112a442 b7e7a701bc34d686fa87dfae 8022000b 7465737420766563746f7220"
        "00200014 0002a1470113a9faa5d3f179bc25f4b5bed2b9d9 00080014 a382954e4be67bf11784c97c8292c275bfe3ed41"
        "80280004 c8fb0b4c");
// There is no fingerprint here, and the integrity key is derived with long_term_key instead of
// being the password itself.
const Bytes long_term_request =
    hex("00010060 2112a442 78ad3433c6ad72c029da412e 00060012 e3839ee38388e383aae38383e382afe382b90000"
        "0015001c 662f2f3439396b39353464364f4c33346f4c394653547679363473410014000b 6578616d706c652e6f726700"
        "00080014 f67024656dd64a3e02b8e0712e85c9a28ca89666");

constexpr std::string_view password = "VOgYmcXo6WrTqBz/QlBxDz";

TEST(StunMessage, reads_and_verifies_the_published_samples) {
  const auto request = Message::parse(sample_request).value();
  EXPECT_EQ(request.method(), Method::binding);
  EXPECT_EQ(request.message_class(), Class::request);
  EXPECT_EQ(request.text(Attribute::username), "evtj:h6vY");
  EXPECT_EQ(request.number(Attribute::priority), 0x6e0001ff);
  EXPECT_EQ(request.long_number(Attribute::ice_controlled), 0x932ff9b151263b36);
  EXPECT_TRUE(request.is_authentic(as_bytes(password)));
  EXPECT_FALSE(request.is_authentic(as_bytes("another")));
  EXPECT_TRUE(request.has_valid_fingerprint());

  const std::pair<Bytes, const char*> responses[] = {{ipv4_response, "192.0.2.1"},
                                                     {ipv6_response, "2001:db8:1234:5678:11:2233:4455:6677"}};
  for (const auto& [bytes, address] : responses) {
    const auto response = Message::parse(bytes).value();
    EXPECT_EQ(response.message_class(), Class::success);
    EXPECT_EQ(response.address(Attribute::xor_mapped_address), Endpoint(boost::asio::ip::make_address(address), 32853));
    EXPECT_TRUE(response.is_authentic(as_bytes(password)));
    EXPECT_TRUE(response.has_valid_fingerprint());
  }

  // Six katakana characters, 18 bytes in UTF-8, which is the 0x0012 in the sample's username
  // attribute.
  const auto key = long_term_key("\u30de\u30c8\u30ea\u30c3\u30af\u30b9", "example.org", "TheMatrIX");
  EXPECT_TRUE(Message::parse(long_term_request).value().is_authentic(key));
}

TEST(StunMessage, refuses_what_was_changed_or_cut) {
  Bytes changed = sample_request;
  // Byte 31 lies within the first attribute's value, bytes 24 to 39, so the framing stays intact
  // and parse still succeeds; only digest and checksum notice.
  changed[31] ^= 1;
  EXPECT_FALSE(Message::parse(changed).value().is_authentic(as_bytes(password)));
  EXPECT_FALSE(Message::parse(changed).value().has_valid_fingerprint());

  // Below 20 bytes the header is incomplete; from there on its length field, 88, no longer matches
  // what is left.
  for (std::size_t size = 0; size < sample_request.size(); ++size) {
    EXPECT_FALSE(Message::parse(BytesView(sample_request).first(size))) << size;
  }
  Bytes overlong = sample_request;
  // The size goes from 16 to 255, padded to 256, and 20 + 4 + 256 is beyond the 108 bytes there
  // are. The header length is still right, so this reaches the attribute check.
  overlong[23] = 0xff;  // the first attribute claims more than there is
  EXPECT_FALSE(Message::parse(overlong));
}

TEST(StunMessage, writes_what_it_reads) {
  const TransactionId id{1, 2, 3};
  const auto key = as_bytes("key");
  // One address of each family, since they differ in size, family byte and the part of the mask
  // they use.
  for (const char* address : {"10.1.2.3", "2001:db8::5"}) {
    const Endpoint peer(boost::asio::ip::make_address(address), 4711);
    // The 11-letter reason and the one-letter realm both need padding, and the peer is written
    // once masked and once plain. Integrity and fingerprint come last, in this order.
    const Bytes bytes = MessageWriter(Method::channel_bind, Class::error, id)
                            .error(438, "Stale Nonce")
                            .address(Attribute::xor_peer_address, peer)
                            .address(Attribute::mapped_address, peer)
                            .text(Attribute::realm, "r")
                            .integrity(key)
                            .fingerprint()
                            .take();
    const auto message = Message::parse(bytes).value();
    EXPECT_EQ(message.method(), Method::channel_bind);
    EXPECT_EQ(message.message_class(), Class::error);
    EXPECT_EQ(message.id(), id);
    EXPECT_EQ(message.error_code(), 438);
    EXPECT_EQ(message.address(Attribute::xor_peer_address), peer);
    EXPECT_EQ(message.address(Attribute::mapped_address), peer);
    EXPECT_EQ(message.text(Attribute::realm), "r");
    EXPECT_TRUE(message.is_authentic(key));
    EXPECT_TRUE(message.has_valid_fingerprint());
  }
}

// The writer counts the late flag in the header length, so parse accepts the message; the lookup
// ends with the integrity attribute and misses the flag.
TEST(StunMessage, finds_nothing_behind_the_integrity) {
  const Bytes bytes = MessageWriter(Method::binding, Class::request, {})
                          .integrity(as_bytes("key"))
                          .flag(Attribute::use_candidate)
                          .take();
  EXPECT_FALSE(Message::parse(bytes).value().has(Attribute::use_candidate));
}

// 0x7001 is below 0x8000 and unknown, so it is reported; 0xc057 is optional and use_candidate is
// known, so neither is.
TEST(StunMessage, names_required_attributes_that_it_does_not_know) {
  const Bytes bytes = MessageWriter(Method::binding, Class::request, {})
                          .flag(static_cast<Attribute>(0x7001))
                          .flag(static_cast<Attribute>(0xc057))
                          .flag(Attribute::use_candidate)
                          .take();
  EXPECT_EQ(Message::parse(bytes).value().unknown_attributes(), std::vector<std::uint16_t>{0x7001});
}

}  // namespace
}  // namespace zelto::rtc::stun
