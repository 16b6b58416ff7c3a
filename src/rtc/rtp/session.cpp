/*
 * Connects the streams of both directions with the network and the application. A datagram is
 * opened, sorted into RTP or RTCP and handed to the streams; what follows from it waits in two
 * queues, which take_datagram and take_event empty. Nothing here waits or reads a clock: arrivals
 * and sent packets start timers, deadline() names the earliest, and the owner has to call
 * on_deadline() when it comes. Media packets stay with their OutgoingStream and the queue holds
 * just their ssrc and number, while RTCP packets are queued whole.
 */
#include "rtc/rtp/session.hpp"

#include <algorithm>
#include <utility>

#include "base/crypto.hpp"

namespace zelto::rtc {
namespace {

/// Who speaks in reports and requests: the stream that this side sends, or nobody's number.
std::uint32_t reporting_ssrc(const std::vector<RtpSection>& sections) {
  // With several sending sections the first one speaks for the whole session.
  for (const RtpSection& section : sections) {
    if (section.send_ssrc) return *section.send_ssrc;
  }
  return ByteReader(random_array<4>()).u32().value() | 1;  // never 0
}

std::vector<OutgoingStream> outgoing_streams(const Interceptors& interceptors,
                                             const std::vector<RtpSection>& sections) {
  std::vector<OutgoingStream> streams;
  for (const RtpSection& section : sections) {
    // The first codec gives the clock rate, so there has to be one. For a section that is skipped
    // here, send() finds no stream and returns nothing.
    if (!section.send_ssrc || section.send_codecs.empty()) continue;
    streams.emplace_back(OutgoingStream::Settings{
        .ssrc = *section.send_ssrc,
        .clock_rate = section.send_codecs.front().clock_rate,
        .extensions = extension_block(section.mid_extension, as_bytes(section.mid)),
        .nack_buffer = interceptors.nack_buffer,
    });
  }
  return streams;
}

/// A packet that was overtaken comes within this time.
constexpr Duration overtaking_time = std::chrono::milliseconds(5);

/// Longer than from one picture to the next, so that nothing is repeated while the video flows.
constexpr Duration tail_time = std::chrono::milliseconds(40);

/// Starts a timer that isn't running. All of them keep the beat of one clock, so that they cost nothing while nobody
/// needs them.
void schedule(std::optional<Instant>& due, Instant now, const std::optional<Duration>& interval) {
  // Rounds up to the next multiple of the interval: with 100 ms, a start at 1.03 s is due at 1.1
  // s. A start at exactly 1.1 s is due at 1.2 s, so a timer that is started again from
  // on_deadline() is never due at once. The interval must not be zero, since it divides.
  if (!due && interval) due = now + (*interval - now.time_since_epoch() % *interval);
}

/// True when the timer has run out; it stands still then.
bool passed(std::optional<Instant>& due, Instant now) {
  // The due time itself counts as passed, so a caller who wakes exactly at deadline() finds the
  // timer run out.
  if (!due || now < *due) return false;
  due.reset();
  return true;
}

}  // namespace

// Members are initialised in the order of their declaration: own_ssrc_ and outgoing_ read the
// sections before incoming_ takes them away. The protection is kept by reference and has to
// outlive the session.
RtpSession::RtpSession(const Interceptors& interceptors, std::string cname, std::vector<RtpSection> sections,
                       PacketProtection& protection)
    : interceptors_(interceptors),
      cname_(std::move(cname)),
      own_ssrc_(reporting_ssrc(sections)),
      protection_(protection),
      outgoing_(outgoing_streams(interceptors, sections)),
      incoming_(std::move(sections), interceptors.nack_history) {}

const OutgoingStream* RtpSession::outgoing(std::uint32_t ssrc) const {
  const auto found = std::ranges::find(outgoing_, ssrc, &OutgoingStream::ssrc);
  return found == outgoing_.end() ? nullptr : &*found;
}

OutgoingStream* RtpSession::outgoing(std::uint32_t ssrc) {
  return const_cast<OutgoingStream*>(std::as_const(*this).outgoing(ssrc));
}

// Gives 0 when no stream has this ssrc.
std::uint16_t RtpSession::next_sequence(std::uint32_t ssrc) const {
  const OutgoingStream* const stream = outgoing(ssrc);
  return stream == nullptr ? 0 : stream->next_sequence();
}

std::optional<std::uint16_t> RtpSession::send(Instant now, std::uint32_t ssrc, const RtpPacket& packet) {
  OutgoingStream* const stream = outgoing(ssrc);
  const auto sequence = stream != nullptr ? stream->seal(now, packet, protection_) : std::nullopt;
  if (!sequence) return std::nullopt;
  datagrams_.emplace_back(Sealed{ssrc, *sequence});
  schedule(sender_reports_due_, now, interceptors_.sender_reports);
  // Each packet moves the timer on, so it runs out 40 ms after the last one. There is one tail for
  // the whole session, whichever stream sent it.
  if (interceptors_.nack_buffer != 0) {
    tail_ = Sealed{ssrc, *sequence};
    tail_due_ = now + tail_time;
  }
  return sequence;
}

void RtpSession::request_key_frame(std::size_t section) {
  // Without a stream on this line there is no ssrc to name, and nothing is sent.
  const auto ssrc = incoming_.latest_ssrc(section);
  if (!ssrc) return;
  Bytes packet;
  write_picture_loss(packet, own_ssrc_, *ssrc);
  send_rtcp(std::move(packet));
}

bool RtpSession::on_datagram(Instant now, std::span<std::uint8_t> datagram) {
  // This has to be known before opening, because the two kinds are opened by different functions.
  const bool has_reports = is_rtcp(datagram);
  const auto size = has_reports ? protection_.unprotect_rtcp(datagram) : protection_.unprotect_rtp(datagram);
  if (!size) return false;
  const BytesView opened = datagram.first(*size);
  if (has_reports) {
    RtcpReader packets(opened);
    while (const auto packet = packets.next()) on_rtcp(now, *packet);
  } else if (const auto packet = RtpView::parse(opened)) {
    on_rtp(now, *packet);
  }
  // Also when the content does not parse: the result tells about the seal alone.
  return true;
}

void RtpSession::on_rtp(Instant now, const RtpView& packet) {
  // Comes before the streams see the packet, so that its arrival is told even if they hand nothing
  // on.
  if (const auto sequence = incoming_.transport_sequence(packet); sequence && interceptors_.arrival_feedback) {
    arrivals_.on_packet(now, *sequence, packet.ssrc);
    schedule(arrival_feedback_due_, now, interceptors_.arrival_feedback);
  }
  auto received = incoming_.on_packet(now, packet);
  if (!incoming_.empty()) schedule(receiver_reports_due_, now, interceptors_.receiver_reports);
  if (!incoming_.is_complete()) schedule(nacks_due_, now, interceptors_.nacks);
  // Another gap does not move a running timer, so steady losses cannot put the request off again
  // and again.
  if (incoming_.has_new_gap() && interceptors_.nacks && !first_nacks_due_) first_nacks_due_ = now + overtaking_time;
  if (received) events_.emplace_back(std::move(*received));
}

void RtpSession::on_rtcp(Instant now, const RtcpPacket& packet) {
  switch (packet.type) {
    case RtcpType::sender_report:
    case RtcpType::receiver_report:
      // A sender report can carry blocks about this side's streams as well, so both types go
      // through both readers. Blocks about other streams are passed over.
      if (const auto report = read_sender_report(packet)) incoming_.on_sender_report(now, *report);
      for (const ReportBlock& block : read_report_blocks(packet)) {
        if (OutgoingStream* const stream = outgoing(block.ssrc)) stream->on_report(now, block);
      }
      break;
    case RtcpType::transport_feedback:
      on_nack(now, packet);
      break;
    case RtcpType::payload_feedback:
      on_picture_requests(packet);
      break;
    default:
      break;
  }
}

void RtpSession::on_nack(Instant now, const RtcpPacket& packet) {
  OutgoingStream* const stream = outgoing(read_media_source(packet).value_or(0));
  if (stream == nullptr) return;
  // The stream decides which of the wanted packets may leave again. They are queued by number and
  // leave as they were sealed the first time.
  for (const std::uint16_t sequence : stream->repetitions(now, read_nack(packet))) {
    datagrams_.emplace_back(Sealed{stream->ssrc(), sequence});
  }
}

void RtpSession::on_picture_requests(const RtcpPacket& packet) {
  if (packet.format == rtcp_format::picture_loss) {
    const auto ssrc = read_media_source(packet);
    // This kind of request carries no count, so each one becomes an event, while the kind below is
    // checked for repetitions.
    if (ssrc && outgoing(*ssrc) != nullptr) events_.emplace_back(KeyFrameRequested{*ssrc});
  }
  for (const FullPictureRequest& request : read_full_picture_requests(packet)) {
    OutgoingStream* const stream = outgoing(request.ssrc);
    if (stream != nullptr && stream->is_new_request(request)) events_.emplace_back(KeyFrameRequested{request.ssrc});
  }
}

std::optional<Instant> RtpSession::deadline() const {
  std::optional<Instant> earliest;
  for (const auto& due :
       {nacks_due_, first_nacks_due_, tail_due_, arrival_feedback_due_, receiver_reports_due_, sender_reports_due_}) {
    if (due && (!earliest || *due < *earliest)) earliest = due;
  }
  return earliest;
}

void RtpSession::on_deadline(Instant now) {
  if (passed(first_nacks_due_, now)) send_nacks(true);
  // Goes on only while something is missing; after that, on_rtp() has to start the timer again.
  if (passed(nacks_due_, now)) {
    send_nacks(false);
    if (!incoming_.is_complete()) schedule(nacks_due_, now, interceptors_.nacks);
  }
  // The peer cannot miss a packet before a later one arrives.
  if (passed(tail_due_, now)) datagrams_.emplace_back(*tail_);
  // Not started again here: the next arrival does that.
  if (passed(arrival_feedback_due_, now)) send_arrival_feedback();
  send_reports(now);
}

void RtpSession::send_nacks(bool only_new) {
  for (const auto& [ssrc, numbers] : incoming_.take_missing(only_new)) {
    Bytes packet;
    write_nack(packet, own_ssrc_, ssrc, numbers);
    send_rtcp(std::move(packet));
  }
}

void RtpSession::send_arrival_feedback() {
  std::vector<Bytes> packets;
  arrivals_.write(own_ssrc_, packets);
  for (Bytes& packet : packets) send_rtcp(std::move(packet));
}

void RtpSession::send_reports(Instant now) {
  Bytes packet;
  if (passed(sender_reports_due_, now)) {
    for (const OutgoingStream& stream : outgoing_) {
      // A stream without anything to report is left out.
      if (const auto info = stream.report(now)) write_sender_report(packet, stream.ssrc(), *info);
    }
    schedule(sender_reports_due_, now, interceptors_.sender_reports);
  }
  if (passed(receiver_reports_due_, now)) {
    write_receiver_report(packet, own_ssrc_, incoming_.report(now));
    schedule(receiver_reports_due_, now, interceptors_.receiver_reports);
  }
  // Reports that are due together share one datagram, and the source name is added just once. When
  // nothing was written, the name does not leave alone.
  if (packet.empty()) return;
  write_source_name(packet, own_ssrc_, cname_);
  send_rtcp(std::move(packet));
}

void RtpSession::send_rtcp(Bytes packet) {
  const std::size_t size = packet.size();
  // The protection seals in place and needs room for its trailer behind the packet. Afterwards the
  // buffer shrinks to the sealed size, or to nothing when sealing failed, and then the packet is
  // dropped.
  packet.resize(size + PacketProtection::trailer_room);
  packet.resize(protection_.protect_rtcp(packet, size).value_or(0));
  if (!packet.empty()) datagrams_.emplace_back(std::move(packet));
}

std::optional<BytesView> RtpSession::take_datagram() {
  while (!datagrams_.empty()) {
    auto next = std::move(datagrams_.front());
    datagrams_.pop_front();
    if (auto* const rtcp = std::get_if<Bytes>(&next)) {
      // The view needs an owner once the entry has left the queue; taken_ keeps the bytes until
      // the next RTCP packet replaces them.
      taken_ = std::move(*rtcp);
      return taken_;
    }
    const auto [ssrc, sequence] = std::get<Sealed>(next);
    // The stream is there: entries are queued only for streams that were found, and none is
    // removed during the life of the session.
    const BytesView datagram = outgoing(ssrc)->sealed(sequence);
    if (!datagram.empty()) return datagram;  // else many packets followed before anybody took this one
  }
  return std::nullopt;
}

std::optional<RtpEvent> RtpSession::take_event() {
  if (events_.empty()) return std::nullopt;
  RtpEvent event = std::move(events_.front());
  events_.pop_front();
  return event;
}

}  // namespace zelto::rtc
