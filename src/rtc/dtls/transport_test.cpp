/*
 * Runs pairs of transports against each other over a simulated link, and one transport against a
 * plain OpenSSL client. `Pair` moves datagrams from side to side and advances a test clock by a
 * millisecond per round, while each `Side` collects the data and events that its transport yields.
 * The tests wait for a condition on these collections, so they do not depend on how many rounds a
 * handshake takes. The cases cover loss, doubling, replay, forgery and wrong or absent
 * certificates.
 */
#include "rtc/dtls/transport.hpp"

#include <gmock/gmock.h>
#include <openssl/ssl.h>

#include <algorithm>

#include "rtc/lossy_link_test.hpp"
#include "support/test_clock.hpp"

namespace zelto::rtc {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

// One end of the connection, with the link that carries its datagrams away and all that its
// transport has yielded so far.
struct Side {
  Side(const Certificate& own, DtlsRole role, const Digest& expected, const LinkFaults& faults, std::uint32_t seed)
      : dtls(own, role, expected), to_peer(faults, seed) {}

  template <class Event>
  bool has_seen() const {
    return std::ranges::any_of(events, [](const auto& event) { return std::holds_alternative<Event>(event); });
  }

  DtlsTransport dtls;
  LossyLink to_peer;
  std::vector<DtlsEvent> events;
  std::vector<std::string> data;
  // The longest datagram that this side has sent, not a limit.
  std::size_t longest_datagram = 0;
};

/// Two transports over a link.
struct Pair {
  explicit Pair(const LinkFaults& faults = {}, std::uint32_t seed = 1, std::optional<Digest> expected_of_passive = {})
      : active(active_certificate, DtlsRole::active, expected_of_passive.value_or(passive_certificate.fingerprint()),
               faults, seed),
        passive(passive_certificate, DtlsRole::passive, active_certificate.fingerprint(), faults, seed + 1) {}

  // Moves everything that is ready in one direction. Events are taken last, after all arrived
  // datagrams have been handled.
  void carry(Side& from, Side& to) {
    const Instant now = clock.now();
    // Comes before the datagrams are taken, so that a repeated flight leaves in the same round.
    from.dtls.on_deadline(now);
    while (const auto datagram = from.dtls.take_datagram()) {
      from.longest_datagram = std::max(from.longest_datagram, datagram->size());
      from.to_peer.send(now, *datagram);
    }
    while (const auto datagram = from.to_peer.receive(now)) {
      to.dtls.on_datagram(now, *datagram);
      while (const auto data = to.dtls.take_data()) to.data.emplace_back(as_text(*data));
    }
    while (auto event = to.dtls.take_event()) to.events.push_back(std::move(*event));
  }

  template <class Condition>
  bool run_until(Condition condition) {
    // Counted on the test clock: after 20 seconds without the condition the run has failed.
    const Instant end = clock.now() + 20s;
    while (!condition()) {
      if (clock.now() > end) return false;
      carry(active, passive);
      carry(passive, active);
      clock.move_to(clock.now() + 1ms);
    }
    return true;
  }

  bool connect() {
    active.dtls.start(clock.now());
    return run_until([&] { return active.dtls.is_connected() && passive.dtls.is_connected(); });
  }

  test::TestClock clock;
  // Both certificates stand before the sides, because members are built in this order and the
  // sides' constructors use them.
  const Certificate active_certificate = Certificate::generate();
  const Certificate passive_certificate = Certificate::generate();
  Side active;
  Side passive;
};

TEST(DtlsTransport, ConnectsCarriesDataAndSaysGoodbye) {
  Pair pair;
  ASSERT_TRUE(pair.connect());
  EXPECT_LE(std::max(pair.active.longest_datagram, pair.passive.longest_datagram), DtlsTransport::longest_datagram);

  const auto peer_chain = pair.passive.dtls.peer_chain();
  // OpenSSL's list leaves out the peer's own certificate on the passive side and repeats it on the
  // active one. Both must come to exactly one entry.
  ASSERT_EQ(peer_chain.size(), 1U);
  EXPECT_EQ(sha256(peer_chain[0]), pair.active_certificate.fingerprint());
  ASSERT_EQ(pair.active.dtls.peer_chain().size(), 1U);

  const auto keys = pair.active.dtls.srtp_keys();
  const auto mirrored = pair.passive.dtls.srtp_keys();
  ASSERT_TRUE(keys && mirrored);
  EXPECT_TRUE(equal_secrets(keys->sending, mirrored->receiving));
  EXPECT_TRUE(equal_secrets(keys->receiving, mirrored->sending));
  // Equal halves would mean that both directions use the same key and salt.
  EXPECT_FALSE(equal_secrets(keys->sending, keys->receiving));

  const std::string longest(DtlsTransport::longest_data, 'x');
  pair.active.dtls.send(as_bytes("hello"));
  pair.active.dtls.send(as_bytes(longest));
  pair.passive.dtls.send(as_bytes("back"));
  EXPECT_TRUE(pair.run_until([&] { return pair.passive.data.size() == 2 && pair.active.data.size() == 1; }));
  EXPECT_THAT(pair.passive.data, ElementsAre("hello", longest));
  // The longest data has 1163 bytes, and the record adds 37, which fills the 1200 exactly. A
  // larger overhead would make the limit for `send` wrong.
  EXPECT_EQ(pair.active.longest_datagram, DtlsTransport::longest_datagram);

  pair.passive.dtls.close();
  EXPECT_TRUE(pair.run_until([&] { return pair.active.has_seen<DtlsClosed>(); }));
  EXPECT_FALSE(pair.active.dtls.is_connected());
}

TEST(DtlsTransport, SurvivesTheLossOfAnyHandshakeDatagram) {
  // Four positions on each of two sides make eight runs, each with a fresh pair.
  for (std::size_t number = 1; number <= 4; ++number) {
    for (const bool from_active : {true, false}) {
      SCOPED_TRACE(fmt::format("datagram {} of the {} side", number, from_active ? "active" : "passive"));
      Pair pair;
      (from_active ? pair.active : pair.passive).to_peer.dropped_number = number;
      ASSERT_TRUE(pair.connect());
      pair.active.dtls.send(as_bytes("a"));
      pair.passive.dtls.send(as_bytes("b"));
      // The lost datagram may have been the first data.
      pair.active.dtls.send(as_bytes("a"));
      pair.passive.dtls.send(as_bytes("b"));
      EXPECT_TRUE(pair.run_until([&] { return !pair.passive.data.empty() && !pair.active.data.empty(); }));
    }
  }
}

TEST(DtlsTransport, ConnectsOverABadLink) {
  // The seed fixes the faults of a run, and the trace names it, so a failing run can be repeated
  // alone.
  for (std::uint32_t seed = 1; seed <= 100; ++seed) {
    SCOPED_TRACE(seed);
    Pair pair({.dropped = 0.15, .doubled = 0.2, .delay = 2ms, .jitter = 5ms}, seed);
    EXPECT_TRUE(pair.connect());
    // One event means connected just once and not failed since, in spite of doubled and late
    // datagrams.
    EXPECT_EQ(pair.active.events.size(), 1U);
  }
}

TEST(DtlsTransport, DropsReplayedAndForgedRecords) {
  Pair pair;
  ASSERT_TRUE(pair.connect());
  pair.active.dtls.send(as_bytes("once"));
  const auto view = pair.active.dtls.take_datagram();
  ASSERT_TRUE(view);
  // Copied because the view holds only for a short time and the forgery needs bytes of its own.
  const Bytes datagram(view->begin(), view->end());
  Bytes forged = datagram;
  forged.back() ^= 1;
  const Instant now = pair.clock.now();
  // The forgery goes first, since it must not use up the number of the genuine record. The second
  // genuine one is a replay. Five bytes of 23 begin like application data but are shorter than a
  // record header, and the empty datagram gives OpenSSL nothing to read. None of these may end the
  // connection.
  for (const Bytes& sent : {forged, datagram, datagram, Bytes(5, 23), Bytes{}}) {
    pair.passive.dtls.on_datagram(now, sent);
    while (const auto data = pair.passive.dtls.take_data()) pair.passive.data.emplace_back(as_text(*data));
  }
  EXPECT_THAT(pair.passive.data, ElementsAre("once"));
  EXPECT_TRUE(pair.passive.dtls.is_connected());
}

TEST(DtlsTransport, RefusesACertificateThatWasNotAnnounced) {
  // The active side expects the fingerprint of a third certificate, while the passive side expects
  // the right one. The passive side therefore fails only because the other refuses it.
  Pair pair({}, 1, Certificate::generate().fingerprint());
  pair.active.dtls.start(pair.clock.now());
  EXPECT_TRUE(
      pair.run_until([&] { return pair.active.has_seen<DtlsFailed>() && pair.passive.has_seen<DtlsFailed>(); }));
  EXPECT_FALSE(pair.active.has_seen<DtlsConnected>() || pair.passive.has_seen<DtlsConnected>());
}

/// A client of another make: one that shows no certificate, or one that sends its messages in small pieces.
struct ForeignClient {
  const char* name;
  bool shows_certificate;
  // At 256 bytes the client has to split its larger handshake messages, such as the certificate,
  // and the transport must join them.
  long link_mtu;
  bool connects;
};

TEST(DtlsTransport, MeetsForeignClients) {
  for (const ForeignClient& client : {ForeignClient{"without a certificate", false, 1200, false},
                                      ForeignClient{"with small datagrams", true, 256, true}}) {
    SCOPED_TRACE(client.name);
    const Certificate own = Certificate::generate();
    const Certificate theirs = Certificate::generate();
    DtlsTransport dtls(own, DtlsRole::passive, theirs.fingerprint());

    // OpenSSL's clients do not check the server's certificate by default, so the self-signed one
    // needs no further setup here.
    const std::unique_ptr<SSL_CTX, void (*)(SSL_CTX*)> context(SSL_CTX_new(DTLS_client_method()), SSL_CTX_free);
    const std::unique_ptr<SSL, void (*)(SSL*)> ssl(SSL_new(context.get()), SSL_free);
    // The SSL object takes ownership of both memory BIOs: the first holds what the client reads,
    // the second what it writes.
    SSL_set_bio(ssl.get(), BIO_new(BIO_s_mem()), BIO_new(BIO_s_mem()));
    SSL_set_options(ssl.get(), SSL_OP_NO_QUERY_MTU);
    DTLS_set_link_mtu(ssl.get(), client.link_mtu);
    if (client.shows_certificate) {
      SSL_use_certificate(ssl.get(), theirs.certificate());
      SSL_use_PrivateKey(ssl.get(), theirs.key());
    }

    std::optional<DtlsEvent> event;
    // Each round carries the client's output over and the answers back. The first event ends the
    // loop, and ten rounds without one fail the test below.
    for (int flight = 0; flight < 10 && !event; ++flight) {
      SSL_connect(ssl.get());
      // The memory joins what would be several datagrams; records find their own ends.
      char* bytes = nullptr;
      // `bytes` points into the BIO's own memory, so the BIO may be reset only after the transport
      // has read them.
      const long size = BIO_get_mem_data(SSL_get_wbio(ssl.get()), &bytes);
      dtls.on_datagram(SteadyClock::now(), as_bytes({bytes, static_cast<std::size_t>(size)}));
      BIO_reset(SSL_get_wbio(ssl.get()));
      while (const auto datagram = dtls.take_datagram()) {
        BIO_write(SSL_get_rbio(ssl.get()), datagram->data(), static_cast<int>(datagram->size()));
      }
      event = dtls.take_event();
    }
    ASSERT_TRUE(event);
    EXPECT_EQ(std::holds_alternative<DtlsConnected>(*event), client.connects);
    EXPECT_EQ(std::holds_alternative<DtlsFailed>(*event), !client.connects);
  }
}

}  // namespace
}  // namespace zelto::rtc
