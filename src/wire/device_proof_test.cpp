/*
 * Pins down the bytes that get signed and the rules by which tickets are judged. The first tests
 * spell out each layout in hex or rebuild a digest by hand, so that a moved field is noticed. The
 * next ones sign with a fresh key, verify against a message built separately, and spoil a
 * challenge field by field. The last ones start from a valid ticket, change it, sign it with a
 * test authority and compare the verdict.
 */
#include "wire/device_proof.hpp"

#include <gtest/gtest.h>

#include <functional>

#include "base/deployment.hpp"
#include "base/encoding.hpp"
#include "wire/record_error.hpp"
#include "wire/signed_bytes.hpp"

namespace zelto::wire {
namespace {

// A fixed time that is handed to the calls, so that no result depends on the clock.
constexpr std::uint64_t now = 1'800'000'000;
const ContextLabels& labels = deployment().labels;

// Gives a field its own repeated byte, so that one that is missing, misplaced or of the wrong size
// shows up in the expected hex.
template <class Array>
Array filled(std::uint8_t byte) {
  Array array;
  array.fill(byte);
  return array;
}

Uuid uuid(std::uint8_t byte) {
  return {filled<std::array<std::uint8_t, 16>>(byte)};
}

// The generation has eight different bytes and so shows their order in the layout.
DeviceLoginChallenge challenge() {
  return {.nonce = filled<std::array<std::uint8_t, 32>>(0x11),
          .device = uuid(0x22),
          .profile = uuid(0x33),
          .tenant = uuid(0x44),
          .connection_id = 123'456'789,
          .generation = 0x0102030405060708};
}

std::string hex(std::string_view byte, int count) {
  std::string text;
  while (count-- > 0) text += byte;
  return text;
}

TEST(SignedBytes, have_their_fixed_layouts) {
  // Label, zero byte, nonce, device, profile, a 1 for the tenant that is there, the tenant, then
  // the numbers with the highest byte first: 123,456,789 is 0x075bcd15.
  const std::string login = to_hex(as_bytes(labels.enrolled_device_login)) + "00" + hex("11", 32) + hex("22", 16) +
                            hex("33", 16) + "01" + hex("44", 16) + "075bcd15" + "0102030405060708";
  EXPECT_EQ(to_hex(build_enrolled_device_login(challenge())), login);
  // Behind the label and its zero byte stand 32 + 16 + 16 + 1 + 16 + 4 + 8 = 93 bytes, which
  // leaves 37 for the label.
  EXPECT_EQ(build_enrolled_device_login(challenge()).size(), 131u);

  DeviceLoginChallenge personal = challenge();
  personal.tenant.reset();
  // The tenant's marker stands at byte 102 = 37 + 1 + 32 + 16 + 16, and a byte is two hex digits.
  // Without a tenant, the marker and the 16 bytes behind it are expected as zeros, not left out.
  EXPECT_EQ(to_hex(build_enrolled_device_login(personal)).substr(2 * 102, 2 * 17), hex("00", 17));

  // A proof repeats the whole login message, its label included, behind a label of its own and the
  // time. That first label alone tells the two purposes apart.
  EXPECT_EQ(to_hex(build_device_proof_message(challenge(), 5, DeviceProof::unattended_startup)),
            to_hex(as_bytes(labels.unattended_startup_proof)) + "00" + "0000000000000005" + login);
  EXPECT_EQ(to_hex(build_device_proof_message(challenge(), 5, DeviceProof::delegation_request)),
            to_hex(as_bytes(labels.device_delegation_request)) + "00" + "0000000000000005" + login);

  // Staff and tenant stand together here, which verify_device_ticket would refuse: building the
  // transcript does not judge the ticket. The signature has no place in the expected bytes, since
  // it is made over them.
  const DeviceTicket ticket{.version = 2,
                            .identity = challenge(),
                            .public_key = filled<PublicKey>(0x55),
                            .staff = true,
                            .issued_at = 6,
                            .expires_at = 7,
                            .signature = Bytes(64)};
  EXPECT_EQ(to_hex(build_peer_identity_transcript(ticket)), to_hex(as_bytes(labels.delegated_identity)) + "00" +
                                                                "0002" + login + hex("55", 32) + "01" +
                                                                "0000000000000006" + "0000000000000007");

  // The digest comes last in the context but first in the message, followed by the two keys in
  // their order.
  const HelloContext context{filled<PublicKey>(0xaa), filled<PublicKey>(0xbb), filled<Digest>(0xcc)};
  const Hello hello{.role = Role::host,
                    .ephemeral = filled<std::array<std::uint8_t, 32>>(0xdd),
                    .dtls_fingerprint = filled<Fingerprint>(0xee)};
  EXPECT_EQ(to_hex(build_control_signature_message(context, hello)), to_hex(as_bytes(labels.control)) + "00" +
                                                                         hex("cc", 32) + hex("aa", 32) + hex("bb", 32) +
                                                                         "01" + hex("dd", 32) + hex("ee", 32));
}

TEST(SignedBytes, a_session_is_bound_to_its_nonce_and_both_tickets) {
  // The two tickets differ in the last byte of the signature alone, so their digests differ only
  // if these cover the signature.
  const DeviceTicket controller{.identity = challenge(), .signature = Bytes(64)};
  DeviceTicket host = controller;
  host.signature[63] = 1;
  const auto nonce = filled<std::array<std::uint8_t, 32>>(1);

  Bytes expected;
  ByteWriter(expected)
      .text(labels.attended_session)
      .u8(0)
      .bytes(uuid(9).bytes)
      .bytes(nonce)
      .bytes(device_ticket_digest(controller))
      .bytes(device_ticket_digest(host));
  // The parts behind the label take 1 + 16 + 32 + 32 + 32 = 113 bytes, the label the other 47.
  ASSERT_EQ(expected.size(), 160u);
  EXPECT_EQ(attended_session_binding_digest(uuid(9), nonce, controller, host), sha256(expected));
  // Swapped tickets must give another digest, so that neither side can be taken for the other.
  EXPECT_NE(attended_session_binding_digest(uuid(9), nonce, host, controller), sha256(expected));

  Bytes signed_ticket = build_peer_identity_transcript(host);
  append(signed_ticket, host.signature);
  EXPECT_EQ(device_ticket_digest(host), sha256(signed_ticket));
}

TEST(DeviceProof, is_signed_with_the_device_key_over_its_own_message) {
  const SigningKey key = SigningKey::generate();
  // Checks with the public half of the key against a message built anew, so a signer that used the
  // wrong purpose would fail.
  const auto verifies = [&](const Bytes& message, const Signature& signature) {
    return verify_signature(key.public_key(), message, signature);
  };
  const TicketProof startup = sign_startup_proof_preimage(challenge(), now, key);
  const TicketProof delegation = sign_delegation_request_preimage(challenge(), now, key);
  EXPECT_TRUE(
      verifies(build_device_proof_message(challenge(), now, DeviceProof::unattended_startup), startup.signature));
  EXPECT_TRUE(
      verifies(build_device_proof_message(challenge(), now, DeviceProof::delegation_request), delegation.signature));
  EXPECT_TRUE(
      verifies(build_enrolled_device_login(challenge()), sign_enrolled_device_login_preimage(challenge(), key)));
  EXPECT_EQ(startup.challenge, challenge());
  EXPECT_EQ(startup.issued_at, now);
}

TEST(DeviceProof, is_refused_for_a_challenge_that_names_no_device) {
  // Each case spoils a single field of a good challenge, so the exception can come from that field
  // alone. The two connection numbers lie just outside the nine digits.
  const std::pair<const char*, std::function<void(DeviceLoginChallenge&)>> cases[] = {
      {"nonce", [](auto& c) { c.nonce = {}; }},
      {"device", [](auto& c) { c.device = {}; }},
      {"profile", [](auto& c) { c.profile = {}; }},
      {"tenant", [](auto& c) { c.tenant = Uuid{}; }},
      {"eight digits", [](auto& c) { c.connection_id = 99'999'999; }},
      {"ten digits", [](auto& c) { c.connection_id = 1'000'000'000; }},
      {"generation", [](auto& c) { c.generation = 0; }},
  };
  const SigningKey key = SigningKey::generate();
  for (const auto& [name, spoil] : cases) {
    DeviceLoginChallenge spoilt = challenge();
    spoil(spoilt);
    EXPECT_THROW(sign_startup_proof_preimage(spoilt, now, key), RecordChannelError) << name;
    EXPECT_THROW(sign_delegation_request_preimage(spoilt, now, key), RecordChannelError) << name;
    EXPECT_THROW(sign_enrolled_device_login_preimage(spoilt, key), RecordChannelError) << name;
  }
}

// The ticket starts out unsigned, with the longest lifetime that version 1 allows: 10 + 890 = 900
// seconds. A test makes its changes first and calls sign after them, since the signature covers
// the fields.
class DeviceTicketCheck : public testing::Test {
protected:
  const SigningKey authority = SigningKey::generate();
  const PublicKey stranger = SigningKey::generate().public_key();
  const PublicKey device = SigningKey::generate().public_key();

  DeviceTicket ticket() const {
    return {.version = 1,
            .identity = challenge(),
            .public_key = device,
            .staff = false,
            .issued_at = now - 10,
            .expires_at = now + 890,
            .signature = {}};
  }
  void sign(DeviceTicket& ticket) const {
    const Signature signature = authority.sign(build_peer_identity_transcript(ticket));
    ticket.signature.assign(signature.begin(), signature.end());
  }
};

TEST_F(DeviceTicketCheck, judges_fields_and_lifetime) {
  struct Case {
    const char* name;
    std::function<void(DeviceTicket&)> change;
    bool valid;
  };
  // The ticket issued 300 seconds ahead still ends at now + 890 and so lives 590 seconds, well
  // under the limit. The version 2 cases keep their start at now - 10, so 120 seconds end at now +
  // 110.
  const Case cases[] = {
      {"900 s", [](auto&) {}, true},
      {"901 s", [](auto& t) { t.expires_at += 1; }, false},
      {"expired", [](auto& t) { t.expires_at = now; }, false},
      {"5 min ahead", [](auto& t) { t.issued_at = now + 300; }, true},
      {"301 s ahead", [](auto& t) { t.issued_at = now + 301; }, false},
      {"issued after its end", [](auto& t) { t.issued_at = t.expires_at; }, false},
      {"staff with a company", [](auto& t) { t.staff = true; }, false},
      {"staff", [](auto& t) { t.staff = true, t.identity.tenant.reset(); }, true},
      {"neither staff nor company", [](auto& t) { t.identity.tenant.reset(); }, false},
      {"version 2, 120 s", [](auto& t) { t.version = 2, t.expires_at = t.issued_at + 120; }, true},
      {"version 2, 121 s", [](auto& t) { t.version = 2, t.expires_at = t.issued_at + 121; }, false},
      {"version 2, staff",
       [](auto& t) { t.version = 2, t.expires_at = t.issued_at + 120, t.staff = true, t.identity.tenant.reset(); },
       false},
      {"version 0", [](auto& t) { t.version = 0; }, false},
      {"version 3", [](auto& t) { t.version = 3; }, false},
      {"no device", [](auto& t) { t.identity.device = {}; }, false},
      {"key of small order", [](auto& t) { t.public_key = {1}; }, false},
  };
  for (const Case& test : cases) {
    DeviceTicket changed = ticket();
    test.change(changed);
    // Signed after the change, so that a refusal comes from the rules for the fields and not from
    // a stale signature.
    sign(changed);
    EXPECT_EQ(verify_device_ticket(changed, {{authority.public_key()}}, now), test.valid) << test.name;
  }
}

TEST_F(DeviceTicketCheck, takes_the_word_of_a_known_authority_only) {
  DeviceTicket good = ticket();
  sign(good);
  const PublicKey known = authority.public_key();
  using Keys = std::vector<PublicKey>;
  // A key that does not match must not end the search, and the right one may stand last of four.
  // With five keys the known one is there too, yet the list is refused for its length.
  EXPECT_TRUE(verify_device_ticket(good, Keys{{1}, known, stranger}, now));
  EXPECT_TRUE(verify_device_ticket(good, Keys{stranger, stranger, stranger, known}, now));
  EXPECT_FALSE(verify_device_ticket(good, Keys{stranger, stranger, stranger, stranger, known}, now));
  EXPECT_FALSE(verify_device_ticket(good, Keys{stranger}, now));
  EXPECT_FALSE(verify_device_ticket(good, Keys{}, now));

  // At 65 bytes the first 64 are still the good signature, so only a look at the length can refuse
  // it.
  for (const std::size_t size : {63, 65}) {
    DeviceTicket resized = good;
    resized.signature.resize(size);
    EXPECT_FALSE(verify_device_ticket(resized, Keys{known}, now)) << size;
  }
  DeviceTicket altered = good;
  // 123,456,790 still has nine digits, so it is the signature that gives the change away.
  altered.identity.connection_id += 1;
  EXPECT_FALSE(verify_device_ticket(altered, Keys{known}, now));
}

}  // namespace
}  // namespace zelto::wire
