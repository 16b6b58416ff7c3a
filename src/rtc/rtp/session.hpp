#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/bytes.hpp"
#include "base/clock.hpp"
#include "rtc/rtp/arrival_feedback.hpp"
#include "rtc/rtp/incoming_streams.hpp"
#include "rtc/rtp/interceptors.hpp"
#include "rtc/rtp/outgoing_stream.hpp"
#include "rtc/rtp/packet_protection.hpp"
#include "rtc/rtp/section.hpp"

namespace zelto::rtc {

/// The peer cannot go on without a whole picture from this side.
struct KeyFrameRequested {
  std::uint32_t ssrc;
};

using RtpEvent = std::variant<PacketReceived, KeyFrameRequested>;

/// All video and sound of a connection, from the moment when its packets can be sealed: what the peer has to know of
/// arrivals and losses, and what it asks for in turn.
class RtpSession {
public:
  /// `cname` names this side in its reports as in its description.
  RtpSession(const Interceptors& interceptors, std::string cname, std::vector<RtpSection> sections,
             PacketProtection& protection);

  /// Sends one packet of this side's stream and tells the number that it got; nothing when it cannot leave.
  std::optional<std::uint16_t> send(Instant now, std::uint32_t ssrc, const RtpPacket& packet);
  /// The number of the next packet. Each call of `send` uses one up, so that a writer elsewhere can count along.
  std::uint16_t next_sequence(std::uint32_t ssrc) const;

  /// Asks the peer for a whole picture on a line, counted as in `sections`.
  void request_key_frame(std::size_t section);

  /// A datagram from the peer, as it came. It is opened in place. False when the peer has not sealed it.
  bool on_datagram(Instant now, std::span<std::uint8_t> datagram);
  void on_deadline(Instant now);
  std::optional<Instant> deadline() const;

  /// The next datagram for the peer, ready to leave. It holds until the next call of another function.
  std::optional<BytesView> take_datagram();
  std::optional<RtpEvent> take_event();

private:
  /// A packet that its stream keeps.
  struct Sealed {
    std::uint32_t ssrc;
    std::uint16_t sequence;
  };

  OutgoingStream* outgoing(std::uint32_t ssrc);
  const OutgoingStream* outgoing(std::uint32_t ssrc) const;

  void on_rtp(Instant now, const RtpView& packet);
  void on_rtcp(Instant now, const RtcpPacket& packet);
  void on_nack(Instant now, const RtcpPacket& packet);
  void on_picture_requests(const RtcpPacket& packet);

  void send_nacks(bool only_new);
  void send_arrival_feedback();
  void send_reports(Instant now);
  void send_rtcp(Bytes packet);

  const Interceptors interceptors_;
  const std::string cname_;
  const std::uint32_t own_ssrc_;  // speaks in reports and requests
  PacketProtection& protection_;

  std::vector<OutgoingStream> outgoing_;
  IncomingStreams incoming_;
  ArrivalRecorder arrivals_;

  std::optional<Instant> nacks_due_;
  std::optional<Instant> first_nacks_due_;  // for what has just been found missing
  std::optional<Instant> tail_due_;         // when the last packet leaves again, unless others follow it
  std::optional<Instant> arrival_feedback_due_;
  std::optional<Instant> receiver_reports_due_;
  std::optional<Instant> sender_reports_due_;

  std::optional<Sealed> tail_;
  std::deque<std::variant<Sealed, Bytes>> datagrams_;
  Bytes taken_;
  std::deque<RtpEvent> events_;
};

}  // namespace zelto::rtc
