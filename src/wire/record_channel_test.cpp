/*
 * Runs both ends of a session in one process and checks that they agree on keys, that records open
 * only in order and only on their own channel, and that refusals use nothing up. `Session` holds
 * the device keys and certificates, and `Records` adds the hellos and the channels derived from
 * them. The last tests work on the handshake, where one wrong detail must be enough to get no
 * keys. Many tests compare the full error text, so the wording and figures of the messages are
 * fixed here too.
 */
#include "wire/record_channel.hpp"

#include <gtest/gtest.h>

#include <functional>

#include "wire/record_keys.hpp"
#include "wire/signed_bytes.hpp"

namespace zelto::wire {
namespace {

// Each successful call uses up one counter of the channel, so the order of calls in a test decides
// which record can be opened next.
Bytes sealed(RecordChannel& channel, std::string_view text) {
  Bytes record;
  channel.seal(as_bytes(text), record);
  return record;
}

/// The opened text, or why the record was refused.
std::string opened(RecordChannel& channel, BytesView record) {
  SecretBytes plaintext;
  try {
    channel.open(record, plaintext);
    return std::string(as_text(plaintext));
  } catch (const RecordOpenError& error) {
    // A refusal must leave no text behind, whatever its reason.
    EXPECT_TRUE(plaintext.empty());
    return error.what();
  }
}

class Session : public testing::Test {
protected:
  const SigningKey controller_key = SigningKey::generate();
  const SigningKey host_key = SigningKey::generate();
  // Members are initialized in the order they are declared, so the two keys have to stand above
  // this. The binding and the certificates below are not zero because `create_local_hello` refuses
  // zero ones.
  const HelloContext context{
      .controller_key = controller_key.public_key(), .host_key = host_key.public_key(), .session_binding = {1}};
  const Fingerprint controller_certificate = {2};
  const Fingerprint host_certificate = {3};

  LocalHello controller_hello() const {
    return create_local_hello(context, Role::controller, controller_key, controller_certificate);
  }
  LocalHello host_hello() const { return create_local_hello(context, Role::host, host_key, host_certificate); }
};

class Records : public Session {
protected:
  const LocalHello controller_side = controller_hello();
  const LocalHello host_side = host_hello();
  // Each side derives from its own secret and only the public hello of the other, as two separate
  // devices would. The hellos are kept as members because both derivations must see the same pair:
  // a hello made anew would carry another ephemeral key.
  SessionRecordKeys controller = derive_record_channel_keys(controller_side, host_side.hello, host_certificate);
  SessionRecordKeys host = derive_record_channel_keys(host_side, controller_side.hello, controller_certificate);
};

TEST_F(Records, both_sides_know_the_same_session) {
  const AuthenticatedPeer& seen_by_controller = controller.control.peer();
  const AuthenticatedPeer& seen_by_host = host.control.peer();
  EXPECT_EQ(seen_by_controller.transcript_hash, seen_by_host.transcript_hash);
  EXPECT_EQ(seen_by_controller.own_fingerprint, seen_by_host.peer_fingerprint);
  EXPECT_EQ(seen_by_controller.context, context);
  EXPECT_EQ(seen_by_host.own_role, Role::host);
}

TEST_F(Records, cross_in_both_directions_at_every_size) {
  for (const std::size_t size : {0, 1, 4096}) {
    const std::string text(size, 'x');
    const Bytes record = sealed(controller.control, text);
    EXPECT_EQ(record.size(), size + 24);
    EXPECT_EQ(opened(host.control, record), text);
    EXPECT_EQ(opened(controller.control, sealed(host.control, text)), text);
  }
  // One byte over the limit is refused before the counter moves, which is why the next record
  // still opens on the other side.
  EXPECT_THROW(sealed(controller.control, std::string(4097, 'x')), RecordChannelError);
  EXPECT_EQ(opened(host.control, sealed(controller.control, "goes on")), "goes on");
}

TEST_F(Records, a_refused_record_changes_nothing) {
  const Bytes first = sealed(controller.control, "first");
  const Bytes second = sealed(controller.control, "second");
  // `second` carries counter 1 while the receiver still waits for 0. Its length is 24 + 6 = 30.
  EXPECT_EQ(opened(host.control, second), "control record rejected: replay or reorder (got=1, expected=0, len=30)");
  // Starts behind the counter, since a change in the first eight bytes would be reported as a
  // reorder and never reach the tag.
  for (std::size_t i = 8; i < first.size(); ++i) {
    Bytes altered = first;
    altered[i] ^= 1;
    EXPECT_EQ(opened(host.control, altered), "control record rejected: bad tag (counter=0, len=29)");
  }
  // The shortest record has 24 bytes and the longest 4096 + 24 = 4120, so these two miss by one on
  // either side.
  EXPECT_EQ(opened(host.control, Bytes(23)), "control record rejected: bad length (len=23, expected_counter=0)");
  EXPECT_EQ(opened(host.control, Bytes(4121)), "control record rejected: bad length (len=4121, expected_counter=0)");
  // After all these refusals the receiver still waits for counter 0, so the untouched record
  // opens. It does so once: the repeat finds 1 expected.
  EXPECT_EQ(opened(host.control, first), "first");
  EXPECT_EQ(opened(host.control, first), "control record rejected: replay or reorder (got=0, expected=1, len=29)");
  EXPECT_EQ(opened(host.control, second), "second");

  SecretBytes plaintext;
  try {
    // This record was opened just above, so it is a replay. The checked form has to report it
    // without counters or length.
    host.control.open_checked(second, plaintext);
    FAIL();
  } catch (const RecordChannelError& error) {
    EXPECT_STREQ(error.what(), "invalid, replayed or reordered control record");
  }
}

TEST_F(Records, each_channel_and_direction_has_its_own_key) {
  RecordChannel controller_files = controller.take_bulk_channel_keys();
  RecordChannel controller_chat = controller.take_chat_channel_keys();
  RecordChannel host_files = host.take_bulk_channel_keys();
  RecordChannel host_chat = host.take_chat_channel_keys();
  const Bytes record = sealed(controller_files, "file");
  // None of these has opened anything yet, so each expects counter 0 and the record gets as far as
  // the tag. The list includes the channel that sealed it, because that one receives with the key
  // of the other direction.
  for (RecordChannel* other : {&host.control, &host_chat, &controller_files, &controller_chat, &controller.control}) {
    EXPECT_EQ(opened(*other, record), "control record rejected: bad tag (counter=0, len=28)");
  }
  EXPECT_EQ(opened(host_files, record), "file");
  EXPECT_EQ(opened(host_chat, sealed(controller_chat, "chat")), "chat");
  // The first call emptied the slot, and a key is handed out only once.
  EXPECT_THROW(controller.take_bulk_channel_keys(), RecordChannelError);
  EXPECT_THROW(controller.take_chat_channel_keys(), RecordChannelError);
}

TEST_F(Records, only_what_was_handed_over_uses_up_a_counter) {
  std::vector<Bytes> line;
  // `seal_and_enqueue` does not compile with a callable that may throw, hence `noexcept`.
  const auto enqueue = [&](Bytes record) noexcept { line.push_back(std::move(record)); };
  EXPECT_THROW(controller.control.seal_and_enqueue(Bytes(4097), enqueue), RecordChannelError);
  controller.control.seal_and_enqueue(as_bytes("a"), enqueue);
  ASSERT_EQ(line.size(), 1u);
  // This opens only if the refused record before it left the counter at 0.
  EXPECT_EQ(opened(host.control, line.front()), "a");
}

TEST(RecordCipher, a_key_is_exhausted_after_its_last_record) {
  const SecretArray<32> key;
  // Starting at 4294967295 leaves room for exactly one record before the limit of 2^32, without
  // sealing all those before it.
  const std::uint64_t last = (std::uint64_t{1} << 32) - 1;
  RecordCipher sealing(RecordCipher::Use::seal, key, {}, last);
  RecordCipher opening(RecordCipher::Use::open, key, {}, last);
  Bytes record;
  SecretBytes plaintext;
  sealing.seal(as_bytes("last"), record);
  opening.open(record, plaintext);
  EXPECT_EQ(as_text(plaintext), "last");

  const auto refusal = [](const std::function<void()>& step) {
    try {
      step();
    } catch (const EngineError& error) {
      return std::string(error.what());
    }
    return std::string();
  };
  EXPECT_EQ(refusal([&] { sealing.seal(as_bytes("more"), record); }), "control key exhausted; reconnect required");
  // These eight bytes are 2^32 with the high byte first, the counter that the receiver now
  // expects. With 16 more bytes for a tag the record has a valid length, so it passes both earlier
  // checks and is refused for exhaustion before the tag is looked at.
  record = {0, 0, 0, 1, 0, 0, 0, 0};
  record.resize(24);
  EXPECT_EQ(refusal([&] { opening.open(record, plaintext); }), "control key exhausted; reconnect required");
}

TEST_F(Session, a_hello_needs_the_expected_device_key_a_certificate_and_a_session) {
  // In turn: a device key that belongs to the other role, a certificate fingerprint of zeros, and
  // a session binding of zeros.
  EXPECT_THROW(create_local_hello(context, Role::host, controller_key, host_certificate), RecordChannelError);
  EXPECT_THROW(create_local_hello(context, Role::host, host_key, {}), RecordChannelError);
  HelloContext unbound = context;
  unbound.session_binding = {};
  EXPECT_THROW(create_local_hello(unbound, Role::host, host_key, host_certificate), RecordChannelError);
}

TEST_F(Session, a_peer_that_is_not_the_expected_one_gets_no_keys) {
  // Signs a changed hello anew, so that the signature holds and another check has to refuse it.
  const auto signed_again = [&](Hello hello, const SigningKey& key) {
    hello.signature = key.sign(build_control_signature_message(context, hello));
    return hello;
  };
  const Hello good = host_hello().hello;
  Hello other_key = good;
  other_key.ephemeral[5] ^= 1;
  Hello zero_key = good;
  zero_key.ephemeral = {};
  Hello no_certificate = good;
  no_certificate.dtls_fingerprint = {};
  const struct {
    const char* name;
    Hello hello;
    Fingerprint presented;
  } cases[] = {
      {"own role", controller_hello().hello, controller_certificate},
      {"another certificate", good, controller_certificate},
      {"no certificate", signed_again(no_certificate, host_key), {}},
      {"altered", other_key, host_certificate},
      {"signed by another device", signed_again(good, SigningKey::generate()), host_certificate},
      {"key that gives everyone the same secret", signed_again(zero_key, host_key), host_certificate},
  };
  for (const auto& [name, hello, presented] : cases) {
    EXPECT_THROW(derive_record_channel_keys(controller_hello(), hello, presented), RecordChannelError) << name;
  }
  // The unchanged hello is accepted, which shows that the refusals above came from the changes.
  EXPECT_NO_THROW(derive_record_channel_keys(controller_hello(), good, host_certificate));
}

}  // namespace
}  // namespace zelto::wire
