/*
 * Runs RtpSession against other sessions, a hand-written peer and hand-written packets. The tests
 * pass the time in themselves, so they need no waiting and can check a timer to the millisecond.
 * TestProtection stands in for real sealing, and Side holds a session together with it. The
 * central piece is expect_every_packet_once, a simulated line with loss, delay and overtaking
 * between a peer and a reader; the tests after it look at one rule each, such as when a packet is
 * repeated, asked for or reported.
 */
#include "rtc/rtp/session.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <random>
#include <set>

#include "base/encoding.hpp"

namespace zelto::rtc {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

/// Like SRTP it appends a tag, never seals two packets under one number and opens none twice.
class TestProtection : public PacketProtection {
public:
  std::optional<std::size_t> protect_rtp(std::span<std::uint8_t> buffer, std::size_t size) override {
    const auto packet = RtpView::parse(buffer.first(size));
    // The set refuses a pair that it already holds. So if a session sealed a repetition anew
    // instead of sending the kept bytes, sealing would fail here.
    if (!packet || !sealed_.emplace(packet->ssrc, packet->sequence).second) return std::nullopt;
    return add_tag(buffer, size);
  }
  std::optional<std::size_t> protect_rtcp(std::span<std::uint8_t> buffer, std::size_t size) override {
    return add_tag(buffer, size);
  }
  std::optional<std::size_t> unprotect_rtp(std::span<std::uint8_t> datagram) override {
    // The tag is the same for both kinds of packet, so the RTCP check does for RTP too. Only a
    // packet with a good tag is noted as opened.
    const auto size = unprotect_rtcp(datagram);
    const auto packet = size ? RtpView::parse(datagram.first(*size)) : std::nullopt;
    // A second copy of a packet fails here, and on_datagram() of the session then returns false.
    if (!packet || !opened_.emplace(packet->ssrc, packet->sequence).second) return std::nullopt;
    return size;
  }
  std::optional<std::size_t> unprotect_rtcp(std::span<std::uint8_t> datagram) override {
    // The size comes first, because last() must not ask for more bytes than there are.
    if (datagram.size() < tag.size() || !std::ranges::equal(datagram.last(tag.size()), tag)) return std::nullopt;
    return datagram.size() - tag.size();
  }

private:
  static constexpr std::array<std::uint8_t, 10> tag = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10};

  static std::size_t add_tag(std::span<std::uint8_t> buffer, std::size_t size) {
    // The buffer must have ten more bytes behind the packet; callers enlarge it by trailer_room
    // before.
    std::ranges::copy(tag, buffer.subspan(size).begin());
    return size + tag.size();
  }

  // The ssrc is part of the key, since each stream counts its own numbers.
  std::set<std::pair<std::uint32_t, std::uint16_t>> sealed_;
  std::set<std::pair<std::uint32_t, std::uint16_t>> opened_;
};

constexpr std::uint32_t video_ssrc = 1000;
constexpr std::uint32_t repair_ssrc = 2000;

// Has no send_ssrc, so a Side made from it just receives; sender() adds one.
RtpSection video_section() {
  RtpSection section;
  section.mid = "0";
  section.mid_extension = 1;
  section.transport_sequence_extension = 4;
  section.receives = true;
  section.receive_codecs = {{MediaKind::video, 102, "H264", 90'000, 0, "packetization-mode=1", {"nack", "nack pli"}},
                            {MediaKind::video, 103, "rtx", 90'000, 0, "apt=102"}};
  section.send_codecs = {section.receive_codecs[0]};
  return section;
}

Interceptors interceptors() {
  return {100ms, 1s, 1s, 100ms, 512, 1024};
}

/// One side, with everything that it wants to send or say at some time.
struct Side {
  explicit Side(RtpSection section, const Interceptors& what = interceptors())
      : session(what, "name", {std::move(section)}, protection) {}

  // Copies each datagram, for a view holds only until the next call to the session.
  std::vector<Bytes> take_datagrams() {
    std::vector<Bytes> datagrams;
    while (const auto datagram = session.take_datagram()) datagrams.emplace_back(datagram->begin(), datagram->end());
    return datagrams;
  }

  /// The RTCP packets that leave, without their protection.
  std::vector<Bytes> take_rtcp() {
    std::vector<Bytes> packets;
    for (Bytes& datagram : take_datagrams()) {
      // Media packets that were waiting are lost with this call. A test that needs them has to
      // call take_datagrams() first.
      if (!is_rtcp(datagram)) continue;
      datagram.resize(protection.unprotect_rtcp(datagram).value());
      packets.push_back(std::move(datagram));
    }
    return packets;
  }

  std::vector<RtpPacket> take_packets() {
    std::vector<RtpPacket> packets;
    while (auto event = session.take_event()) {
      // Other events, such as requests for a key frame, are dropped.
      if (auto* const received = std::get_if<PacketReceived>(&*event)) packets.push_back(std::move(received->packet));
    }
    return packets;
  }

  // Has to stand before the session, which keeps a reference to it and is built and destroyed with
  // it in place.
  TestProtection protection;
  RtpSession session;
};

Side sender(const Interceptors& what = interceptors()) {
  RtpSection section = video_section();
  section.send_ssrc = video_ssrc;
  // The result is built directly in the caller's object. That matters, because the session refers
  // to the protection beside it, and a copied Side would still refer to the old one.
  return Side(std::move(section), what);
}

/// A peer that repairs in a stream of its own, as browsers do, and fills the line with repeated packets.
class RepairingPeer {
public:
  std::uint16_t send(Instant, const RtpPacket& packet) {
    RtpHeader header = packet;
    header.ssrc = video_ssrc;
    header.sequence = next_++;
    sent_[header.sequence] = {header, packet.payload};
    add(header, packet.payload);
    // Every tenth packet is repaired without a request, so the reader often gets the original and
    // the repair and must still hand out one.
    if (header.sequence % 10 == 0) repair(header.sequence);
    return header.sequence;
  }
  void on_datagram(Instant, std::span<std::uint8_t> datagram) {
    RtcpReader reader(datagram.first(protection_.unprotect_rtcp(datagram).value()));
    while (const auto packet = reader.next()) {
      for (const std::uint16_t number : read_nack(*packet)) repair(number);
    }
  }
  void on_deadline(Instant) {}
  std::optional<Instant> deadline() const { return std::nullopt; }
  std::vector<Bytes> take_datagrams() { return std::exchange(datagrams_, {}); }

private:
  void repair(std::uint16_t number) {
    // Copies the entry, so the changes below leave the original for further repairs.
    auto [header, payload] = sent_.at(number);
    header.ssrc = repair_ssrc;
    header.payload_type = 103;
    header.sequence = next_repair_++;
    Bytes repaired;
    // A repair packet starts with the number of the packet that it replaces, in two bytes, and the
    // old payload follows. Its own header counts in the numbers of the repair stream.
    ByteWriter(repaired).u16(number).bytes(payload);
    add(header, repaired);
  }
  void add(const RtpHeader& header, const Bytes& payload) {
    Bytes& datagram = datagrams_.emplace_back();
    // There are no extensions, so the reader can tell the line of these packets only by the
    // announced ssrc.
    write_rtp(header, {}, payload, datagram);
    const std::size_t size = datagram.size();
    datagram.resize(size + PacketProtection::trailer_room);
    datagram.resize(protection_.protect_rtp(datagram, size).value());
  }

  TestProtection protection_;
  std::map<std::uint16_t, std::pair<RtpHeader, Bytes>> sent_;
  // The numbers start again at 0 after 536 packets, so each run crosses that point.
  std::uint16_t next_ = 65'000;
  std::uint16_t next_repair_ = 9;
  std::vector<Bytes> datagrams_;
};

/// A peer that runs this very code.
class SamePeer {
public:
  std::uint16_t send(Instant now, const RtpPacket& packet) {
    return side_.session.send(now, video_ssrc, packet).value();
  }
  void on_datagram(Instant now, std::span<std::uint8_t> datagram) { side_.session.on_datagram(now, datagram); }
  void on_deadline(Instant now) { side_.session.on_deadline(now); }
  std::optional<Instant> deadline() const { return side_.session.deadline(); }
  std::vector<Bytes> take_datagrams() { return side_.take_datagrams(); }

private:
  Side side_ = sender();
};

struct Path {
  double loss;
  Duration delay;
  Duration jitter;  // more than the time between two packets: they overtake each other
};

/// Sends packets over a bad path and expects each of them at the reader exactly once.
template <class Peer>
void expect_every_packet_once(const Path& path) {
  constexpr std::size_t count = 3000;
  constexpr std::size_t lossless = 20;  // at the end: nothing follows that would show the last losses

  RtpSection section = video_section();
  // Tells the reader that the second stream repairs the first.
  section.announced_streams = {{video_ssrc, std::nullopt}, {repair_ssrc, video_ssrc}};
  Side reader(section);
  Peer peer;
  std::mt19937 random(7);
  // Sorted by arrival. A datagram with a shorter delay gets in front of one that was sent before
  // it, which is how overtaking comes about.
  std::multimap<Instant, std::pair<bool, Bytes>> wire;  // when, whether for the reader, what
  std::map<std::uint16_t, RtpPacket> sent;
  std::map<std::uint16_t, int> read;

  Instant now(1s);
  const auto post = [&](bool is_for_reader, std::vector<Bytes> datagrams) {
    for (Bytes& datagram : datagrams) {
      const bool is_lost = std::uniform_real_distribution<>(0, 1)(random) < path.loss;
      // Once 2,980 packets are sent nothing is lost any more, in either direction.
      if (is_lost && sent.size() < count - lossless) continue;
      // Adds between 0 and 999 thousandths of the jitter to the fixed delay.
      const Duration delay = path.delay + path.jitter * (random() % 1000) / 1000;
      wire.emplace(now + delay, std::pair(is_for_reader, std::move(datagram)));
    }
  };
  Instant next_send = now;
  // Sending takes 6 s, and 3 s more are left for the last repairs.
  const Instant end = now + count * 2ms + 3s;
  while (now < end) {
    if (now >= next_send && sent.size() < count) {
      RtpPacket packet;
      packet.payload_type = 102;
      packet.marker = sent.size() % 3 == 0;
      packet.timestamp = static_cast<std::uint32_t>(sent.size() * 90);
      packet.payload.assign(10 + random() % 100, static_cast<std::uint8_t>(random()));
      // The number that the peer chose is the key. 3,000 packets are far fewer than the 65,536
      // numbers, so none is used twice.
      sent[peer.send(now, packet)] = packet;
      // After the last packet this moves to the end, so that it no longer holds the clock back.
      next_send = sent.size() < count ? now + 2ms : end;
    }
    // The entry is erased only after its turn, because the names in the loop refer into it.
    for (; !wire.empty() && wire.begin()->first <= now; wire.erase(wire.begin())) {
      auto& [is_for_reader, datagram] = wire.begin()->second;
      if (is_for_reader) {
        reader.session.on_datagram(now, datagram);
      } else {
        peer.on_datagram(now, datagram);
      }
    }
    // Comes after the deliveries, so that a packet arriving at this very moment is not asked for
    // any more.
    reader.session.on_deadline(now);
    peer.on_deadline(now);
    post(true, peer.take_datagrams());
    post(false, reader.take_datagrams());
    for (const RtpPacket& packet : reader.take_packets()) {
      // A number that was never sent makes at() throw.
      const RtpPacket& original = sent.at(packet.sequence);
      EXPECT_EQ(packet.payload, original.payload);
      EXPECT_EQ(packet.timestamp, original.timestamp);
      EXPECT_EQ(packet.marker, original.marker);
      // A repaired packet must show the payload type and ssrc of the original, not 103 and the
      // ssrc of the repair stream.
      EXPECT_EQ(packet.payload_type, 102);
      EXPECT_EQ(packet.ssrc, video_ssrc);
      ++read[packet.sequence];
    }
    // Jumps to the next thing that happens: a packet to send, an arrival or a deadline of either
    // side. Both sides have just handled their deadlines, and the loop moves on only if what they
    // name now lies later.
    now = std::min({next_send, end, wire.empty() ? end : wire.begin()->first, reader.session.deadline().value_or(end),
                    peer.deadline().value_or(end)});
  }
  // The count shows that none is missing, the line below that none came twice.
  EXPECT_EQ(read.size(), count);
  EXPECT_TRUE(std::ranges::all_of(read, [](const auto& entry) { return entry.second == 1; }));
}

TEST(RtpSession, losses_are_repaired_and_the_reader_sees_no_difference) {
  // Packets leave 2 ms apart, so 1 ms of jitter keeps the originals in order. With 200 ms about a
  // hundred are mixed up although none is lost, and requests for packets that are merely late must
  // not lead to doubles.
  const Path paths[] = {
      {0, 10ms, 0ms}, {0.05, 20ms, 1ms}, {0.05, 20ms, 30ms}, {0.1, 50ms, 10ms}, {0, 20ms, 200ms},
  };
  for (const Path& path : paths) {
    SCOPED_TRACE(testing::Message() << "loss " << path.loss << ", jitter " << path.jitter / 1ms << " ms");
    expect_every_packet_once<SamePeer>(path);
    expect_every_packet_once<RepairingPeer>(path);
  }
}

RtpPacket small_packet(std::uint32_t timestamp = 0) {
  RtpPacket packet;
  packet.payload_type = 102;
  packet.timestamp = timestamp;
  packet.payload = {0x41, 0x9a};
  return packet;
}

Bytes nack(std::vector<std::uint16_t> numbers) {
  Bytes packet;
  write_nack(packet, 1, video_ssrc, numbers);
  // The tag that TestProtection expects, since this packet does not pass through a session that
  // would add it.
  append(packet, from_hex("0102030405060708090a").value());
  return packet;
}

TEST(RtpSession, a_packet_leaves_again_as_it_left_the_first_time) {
  Side side = sender();
  const std::uint16_t first = side.session.send(Instant(1s), video_ssrc, small_packet()).value();
  const auto original = side.take_datagrams();
  ASSERT_EQ(original.size(), 1u);
  EXPECT_EQ(as_text(RtpView::parse(original[0])->extension(1)), "0");

  // The second number has not been sent yet. It must be ignored, while the first comes back byte
  // for byte.
  Bytes request = nack({first, static_cast<std::uint16_t>(first + 1)});
  side.session.on_datagram(Instant(2s), request);
  EXPECT_EQ(side.take_datagrams(), original);

  // Now first + 1 to first + 1024 are kept and first has just fallen out. The same request
  // therefore finds only its second number.
  for (int i = 0; i < 1024; ++i) side.session.send(Instant(2s), video_ssrc, small_packet());
  side.take_datagrams();
  side.session.on_datagram(Instant(3s), request);
  EXPECT_EQ(side.take_datagrams().size(), 1u);  // the first is no longer there, the second is
}

TEST(RtpSession, nobody_needs_what_was_lost_before_a_new_start) {
  Side side = sender();
  std::vector<std::uint16_t> sent;
  for (int i = 0; i < 4; ++i) {
    RtpPacket packet = small_packet();
    // The third packet starts anew, so of the four wanted packets just the last two are repeated.
    packet.is_new_start = i == 2;
    sent.push_back(side.session.send(Instant(1s), video_ssrc, packet).value());
  }
  const auto originals = side.take_datagrams();
  Bytes request = nack(sent);
  side.session.on_datagram(Instant(2s), request);
  EXPECT_THAT(side.take_datagrams(), ElementsAre(originals[2], originals[3]));
}

TEST(RtpSession, a_repetition_gets_the_time_to_arrive) {
  Side side = sender();
  const std::uint16_t number = side.session.send(Instant(1s), video_ssrc, small_packet()).value();
  // The packet at 1 s started the timer for sender reports, which is due at 2 s.
  side.session.on_deadline(Instant(2s));
  const auto report = side.take_rtcp();
  ASSERT_EQ(report.size(), 1u);
  RtcpReader reader(report[0]);
  const auto info = read_sender_report(reader.next().value()).value().info;

  // The peer answers at once, and the answer comes after 300 ms.
  const ReportBlock block{video_ssrc, 0, 0, number, 0, static_cast<std::uint32_t>(info.ntp_time >> 16), 0};
  Bytes answer;
  write_receiver_report(answer, 1, std::array{block});
  append(answer, from_hex("0102030405060708090a").value());
  side.session.on_datagram(Instant(2300ms), answer);

  std::vector<std::size_t> repeated;
  // The packet leaves again at 2.4 s. Requests at 2.5 and 2.6 s come before that copy can have
  // been answered, 2.701 s is 301 ms later and succeeds, and 2.8 s is too early again.
  for (const Duration time : {2400ms, 2500ms, 2600ms, 2701ms, 2800ms}) {
    Bytes request = nack({number});
    side.session.on_datagram(Instant(time), request);
    repeated.push_back(side.take_datagrams().size());
  }
  EXPECT_THAT(repeated, ElementsAre(1, 0, 0, 1, 0));
}

TEST(RtpSession, a_greedy_peer_gets_at_most_half_again) {
  Side side = sender();
  RtpPacket packet = small_packet();
  packet.payload.resize(1100);
  std::vector<std::uint16_t> sent;
  std::map<Bytes, int> repeated;
  for (int i = 0; i < 2000; ++i) {
    const Instant now = Instant(1s) + i * 1ms;
    // A burst of 200 packets leaves every 100 ms, which makes 20 bursts and 4,000 packets.
    for (int j = 0; j < 200 && i % 100 == 0; ++j) sent.push_back(side.session.send(now, video_ssrc, packet).value());
    // Takes the first copies away, so that only repetitions are counted below. on_deadline() is
    // never called, so no tail packet gets among them.
    side.take_datagrams();

    std::vector<std::uint16_t> wanted;
    // Asks for the whole last burst three times over, every millisecond.
    for (int times = 0; times < 3; ++times) wanted.insert(wanted.end(), sent.end() - 200, sent.end());
    Bytes request = nack(wanted);
    side.session.on_datagram(now, request);
    const std::vector<Bytes> answer = side.take_datagrams();
    for (const Bytes& datagram : answer) ++repeated[datagram];
    EXPECT_EQ(std::set(answer.begin(), answer.end()).size(), answer.size()) << "one request, one repetition";
  }
  std::size_t all = 0;
  for (const auto& [datagram, times] : repeated) {
    all += times;
    // A burst is asked for during 100 ms, so ten times means one copy in about 10 ms.
    EXPECT_LE(times, 10) << "some time between two";
  }
  // The lower bound shows that the allowance is really used: 4,000 packets permit 2,000
  // repetitions, give or take one.
  EXPECT_GE(all, sent.size() / 2 - 1);
  EXPECT_LE(all, sent.size() / 2 + 1);
}

TEST(RtpSession, reports_tell_what_was_lost_and_sent) {
  Side from = sender({.sender_reports = 1s});
  Side to(video_section(), {.receiver_reports = 1s});
  for (int i = 0; i < 100; ++i) {
    // The timestamps grow by 90 for each millisecond, as a clock of 90 kHz does.
    from.session.send(Instant(1s + i * 1ms), video_ssrc, small_packet(i * 90));
    for (Bytes& datagram : from.take_datagrams()) {
      // Drops 1, 5 and so on up to 97, which are 25 packets. The first and the last arrive, so the
      // reader can see every loss.
      if (i % 4 != 1) to.session.on_datagram(Instant(1s + i * 1ms), datagram);
    }
  }
  // Only the report timer runs. With a buffer for repetitions the tail would be due earlier.
  EXPECT_EQ(from.session.deadline(), Instant(2s));
  EXPECT_EQ(to.session.deadline(), Instant(2s));
  from.session.on_deadline(Instant(2s));
  const auto sent = from.take_rtcp();
  ASSERT_EQ(sent.size(), 1u);
  RtcpReader sender_packets(sent[0]);
  const auto info = read_sender_report(sender_packets.next().value()).value().info;
  EXPECT_EQ(info.packets, 100u);
  // Counts payload alone: 100 packets of 2 bytes.
  EXPECT_EQ(info.payload_bytes, 200u);
  // Timestamp 0 left at 1 s, so the report at 2 s stands one second later on the 90 kHz clock.
  EXPECT_EQ(info.rtp_time, 90'000u);

  to.session.on_deadline(Instant(2s));
  const auto received = to.take_rtcp();
  ASSERT_EQ(received.size(), 1u);
  RtcpReader receiver_packets(received[0]);
  const auto blocks = read_report_blocks(receiver_packets.next().value());
  ASSERT_EQ(blocks.size(), 1u);
  EXPECT_EQ(blocks[0].ssrc, video_ssrc);
  EXPECT_EQ(blocks[0].lost, 25);
  // The share is given in 256ths: 25 of 100 is 64.
  EXPECT_EQ(blocks[0].fraction_lost, 64);
  EXPECT_LE(blocks[0].jitter, 1u);
}

TEST(RtpSession, a_browser_can_ask_for_a_whole_picture) {
  Side side = sender();
  Side viewer(video_section());
  side.session.send(Instant(1s), video_ssrc, small_packet());
  // The viewer has to receive a packet first, or it knows no ssrc to ask for.
  for (Bytes& datagram : side.take_datagrams()) viewer.session.on_datagram(Instant(1s), datagram);
  viewer.session.request_key_frame(0);

  const std::string full_request = "84ce0004 00000001 00000000 000003e8 ";
  std::vector<Bytes> requests = viewer.take_datagrams();
  // The first byte counts the requests: the second 7 repeats the first, and 8 is new.
  for (const char* const command : {"07000000", "07000000", "08000000"}) {
    std::string text = full_request + command + "0102030405060708090a";
    std::erase(text, ' ');
    requests.push_back(from_hex(text).value());
  }
  int asked = 0;
  for (Bytes& request : requests) side.session.on_datagram(Instant(1s), request);
  while (const auto event = side.session.take_event()) {
    asked += std::get<KeyFrameRequested>(*event).ssrc == video_ssrc ? 1 : 0;
  }
  // One from request_key_frame() and two from the counted requests.
  EXPECT_EQ(asked, 3);  // a repeated request counts once
}

TEST(RtpSession, packets_find_their_line) {
  RtpSection first = video_section();
  RtpSection second = video_section();
  second.mid = "1";
  second.announced_streams = {{77, std::nullopt}};
  const struct {
    const char* name;
    std::uint32_t ssrc;
    const char* mid;
    std::optional<std::size_t> section;
  } cases[] = {
      {"announced", 77, "", 1}, {"named", 78, "1", 1}, {"named first", 79, "0", 0}, {"unknown", 80, "", std::nullopt}};
  for (const auto& [name, ssrc, mid, section] : cases) {
    // Each case gets a new session, so that nothing learned from one packet helps the next.
    TestProtection protection;
    RtpSession session(interceptors(), "name", {first, second}, protection);
    RtpHeader header;
    header.payload_type = 102;
    header.ssrc = ssrc;
    Bytes datagram;
    write_rtp(header, extension_block(1, as_bytes(mid)), Bytes{0x41, 0x9a}, datagram);
    append(datagram, from_hex("0102030405060708090a").value());
    session.on_datagram(Instant(1s), datagram);
    const auto event = session.take_event();
    EXPECT_EQ(event.has_value(), section.has_value()) << name;
    if (event && section) EXPECT_EQ(std::get<PacketReceived>(*event).section, *section) << name;
  }
}

TEST(RtpSession, a_lost_packet_is_asked_for_at_once_but_a_late_one_is_not) {
  for (const bool comes_late : {false, true}) {
    SCOPED_TRACE(comes_late);
    Side from = sender({});
    Side to(video_section(), {.nacks = 100ms});
    std::vector<Bytes> datagrams;
    std::uint16_t second = 0;
    for (int i = 0; i < 3; ++i) {
      const auto number = from.session.send(Instant(1s), video_ssrc, small_packet());
      if (i == 1) second = number.value();
      datagrams.push_back(from.take_datagrams().at(0));
    }
    to.session.on_datagram(Instant(1s), datagrams[0]);
    // The third packet shows the gap, which starts the wait of 5 ms.
    to.session.on_datagram(Instant(1s), datagrams[2]);
    // Fills the gap 1 ms before the request would leave.
    if (comes_late) to.session.on_datagram(Instant(1s + 4ms), datagrams[1]);

    to.session.on_deadline(Instant(1s + 4ms));
    EXPECT_TRUE(to.take_rtcp().empty());
    // The timer runs out in both cases, but when the late packet came there is nothing left to ask
    // for.
    to.session.on_deadline(Instant(1s + 5ms));
    const auto requests = to.take_rtcp();
    ASSERT_EQ(requests.size(), comes_late ? 0u : 1u);
    if (comes_late) continue;
    EXPECT_THAT(read_nack(RtcpReader(requests[0]).next().value()), ElementsAre(second));
    to.session.on_deadline(Instant(1s + 99ms));
    EXPECT_TRUE(to.take_rtcp().empty());
    // The regular requests keep the beat of 100 ms, so the next one comes at 1.1 s and not 100 ms
    // after the first.
    to.session.on_deadline(Instant(1s + 100ms));
    EXPECT_EQ(to.take_rtcp().size(), 1u);
  }
}

TEST(RtpSession, the_last_packet_leaves_twice) {
  Side side = sender({.nack_buffer = 10});
  side.session.send(Instant(1s), video_ssrc, small_packet());
  // Comes 1 ms before the first packet would leave again and moves the timer from 1.040 to 1.079
  // s.
  side.session.send(Instant(1s + 39ms), video_ssrc, small_packet());
  const Bytes last = side.take_datagrams().at(1);
  side.session.on_deadline(Instant(1s + 78ms));
  EXPECT_TRUE(side.take_datagrams().empty());
  EXPECT_EQ(side.session.deadline(), Instant(1s + 79ms));
  side.session.on_deadline(Instant(1s + 79ms));
  EXPECT_THAT(side.take_datagrams(), ElementsAre(last));
  // The repetition does not start the timer again, so the last packet leaves twice and no more.
  EXPECT_EQ(side.session.deadline(), std::nullopt);
}

TEST(RtpSession, a_missing_packet_is_asked_for_a_limited_time) {
  Side from = sender({});
  Side to(video_section(), {.nacks = 100ms});
  for (int i = 0; i < 3; ++i) {
    from.session.send(Instant(1s), video_ssrc, small_packet());
    for (Bytes& datagram : from.take_datagrams()) {
      if (i != 1) to.session.on_datagram(Instant(1s), datagram);
    }
  }
  int requests = 0;
  // Ends only when no timer runs any more, that is, when the session has given the packet up.
  while (const auto due = to.session.deadline()) {
    to.session.on_deadline(*due);
    requests += static_cast<int>(to.take_rtcp().size());
  }
  // The quick request after 5 ms is one of the ten; the others follow the beat of 100 ms.
  EXPECT_EQ(requests, 10);
}

}  // namespace
}  // namespace zelto::rtc
