/*
 * Runs one connection as a machine without a thread or socket of its own. Inputs such as
 * datagrams, names and deadlines go to the layer they concern, and settle then carries the events
 * of ICE, DTLS, SCTP and RTP upwards to each other and into one queue for the outside. Output is
 * pulled: take_datagram asks the layers for the next bytes, and take_event empties the queue. DTLS
 * exists only from start on, and media and channels begin once its handshake is done. After an end
 * the stack lingers for up to a second, so that the last datagrams still get out.
 */
#include "rtc/protocol_stack.hpp"

#include <algorithm>

#include "rtc/sctp/channel.hpp"

namespace zelto::rtc {
namespace {

/// As long as this side's own DTLS goes on asking.
constexpr Duration handshake_patience = std::chrono::seconds(30);

// An empty deadline stands for nothing planned and never wins; if all are empty, so is the result.
// Of none, 5 s and 3 s it gives 3 s.
template <class... Layers>
std::optional<Instant> earliest(const Layers&... deadlines) {
  std::optional<Instant> first;
  for (const std::optional<Instant>& deadline : {deadlines...}) {
    if (deadline && (!first || *deadline < *first)) first = deadline;
  }
  return first;
}

}  // namespace

// DTLS and RTP are not made here, because they need the agreement that only start brings.
ProtocolStack::ProtocolStack(Settings settings, const Certificate& certificate, const std::function<void()>& call)
    : certificate_(certificate),
      interceptors_(settings.interceptors),
      cname_(std::move(settings.cname)),
      agent_(settings.ice, std::move(settings.ice_servers)),
      association_(call) {}

void ProtocolStack::gather(Instant now, const Endpoint& socket, const std::vector<ice::Agent::Address>& own_addresses) {
  agent_.gather(now, socket, own_addresses);
  settle(now);
}

void ProtocolStack::on_name(Instant now, std::string_view host, const std::vector<ice::Agent::Address>& addresses) {
  agent_.on_name(now, host, addresses);
  settle(now);
}

void ProtocolStack::start(Instant now, LocalRole role, const Agreement& agreement,
                          std::vector<std::shared_ptr<OutgoingTrack>> tracks) {
  // A second start would replace the running DTLS and add another set of queues, and one after the
  // end would revive what end has put down.
  if (agreement_ || has_ended()) return;
  agreement_ = agreement;
  outgoing_tracks_ = std::move(tracks);
  for (const RtpSection& section : agreement.media) {
    // A section that receives nothing gets a queue as well, so that incoming_tracks_ keeps the
    // positions of agreement.media. If section 1 of three doesn't receive, a packet of section 2
    // still finds its queue at index 2.
    auto [sender, receiver] = async::make_queue<RtpPacket>(RemoteTrack::capacity);
    incoming_tracks_.push_back(std::move(sender));
    if (!section.receives) continue;
    events_.emplace_back(RemoteTrack{.kind = section.kind,
                                     .mid = section.mid,
                                     .stream_id = section.stream_id,
                                     .track_id = section.track_id,
                                     .packets = std::move(receiver)});
  }
  // Without a data section on_dtls_event will never start the association, so it is closed at once
  // instead of waiting.
  if (!agreement.data) association_.close(now);
  // Has to be there before settle runs below, since on_ice_state drops every state that comes
  // while dtls_ is empty.
  dtls_.emplace(certificate_, agreement.begins_dtls ? DtlsRole::active : DtlsRole::passive, agreement.peer_fingerprint);
  agent_.start(now, {agreement.peer.ufrag, agreement.peer.password},
               role == LocalRole::offerer ? ice::Role::controlling : ice::Role::controlled);
  for (const std::string& candidate : agreement.peer.candidates) agent_.add_remote_candidate(now, candidate);
  settle(now);
}

void ProtocolStack::add_remote_candidate(Instant now, std::string_view line) {
  agent_.add_remote_candidate(now, line);
  settle(now);
}

// The session knows sections by position, so the mid is turned into its index in the agreement. An
// unknown mid is ignored, and so is a request before the media start or after the end.
void ProtocolStack::request_key_frame(std::string_view mid) {
  if (!rtp_) return;
  const auto section = std::ranges::find(agreement_->media, mid, &RtpSection::mid);
  if (section != agreement_->media.end()) {
    rtp_->request_key_frame(static_cast<std::size_t>(section - agreement_->media.begin()));
  }
}

void ProtocolStack::on_datagram(Instant now, const Endpoint& source, std::span<std::uint8_t> datagram) {
  if (const auto payload = agent_.on_datagram(now, source, datagram)) {
    // The offset comes from two pointers, so the payload has to lie inside this same datagram. If
    // it begins 4 bytes in and is 96 long, DTLS or RTP gets subspan(4, 96) and can open it in
    // place.
    on_payload(now, datagram.subspan(static_cast<std::size_t>(payload->data() - datagram.data()), payload->size()));
  }
  settle(now);
}

void ProtocolStack::on_payload(Instant now, std::span<std::uint8_t> payload) {
  if (!dtls_ || has_ended()) return;
  if (!is_dtls(payload)) {
    // Only a packet that the session accepts confirms the path. Media that overtake the end of the
    // handshake find no session and are dropped.
    if (rtp_ && rtp_->on_datagram(now, payload)) agent_.confirm(now);
    return;
  }
  dtls_->on_datagram(now, payload);
  // One datagram can hold several DTLS records, so everything they yield is taken before going on.
  while (const auto packet = dtls_->take_data()) {
    agent_.confirm(now);
    association_.on_packet(now, *packet);
  }
}

// Tracks need no step here: next_payload fetches their packets when the caller goes on to
// take_datagram, and stamps them with the time that settle stores.
void ProtocolStack::on_call(Instant now) {
  association_.on_deadline(now);
  settle(now);
}

void ProtocolStack::on_deadline(Instant now) {
  // A deadline equal to now is due. Otherwise a timer set for exactly that moment would go off,
  // change nothing and be set again.
  const auto is_due = [&](const std::optional<Instant>& deadline) { return deadline && *deadline <= now; };
  if (is_due(agent_.deadline())) agent_.on_deadline(now);
  if (dtls_ && is_due(dtls_->deadline())) dtls_->on_deadline(now);
  if (is_due(association_.deadline())) association_.on_deadline(now);
  if (rtp_ && is_due(rtp_->deadline())) rtp_->on_deadline(now);
  // end puts goodbye_end_ a second ahead, so the line below doesn't cut the goodbye short in the
  // same call.
  if (is_due(handshake_end_)) end(now, PeerConnectionState::failed);
  if (is_due(goodbye_end_)) leave(now);
  settle(now);
}

std::optional<Instant> ProtocolStack::deadline() const {
  return earliest(handshake_end_, goodbye_end_, agent_.deadline(), association_.deadline(),
                  dtls_ ? dtls_->deadline() : std::nullopt, rtp_ ? rtp_->deadline() : std::nullopt);
}

/// Passes on what the layers have for each other and for the outside.
void ProtocolStack::settle(Instant now) {
  // take_datagram is given no time and works with this one.
  now_ = now;
  // The order follows the layers upwards: an ICE state can start DTLS, and a finished handshake
  // starts the association and RTP, whose events come last. That way one pass is enough.
  while (auto event = agent_.take_event()) {
    if (const auto* changed = std::get_if<ice::Agent::StateChanged>(&*event)) {
      on_ice_state(now, changed->state);
    } else if (auto* name = std::get_if<ice::Agent::NameWanted>(&*event)) {
      events_.emplace_back(std::move(*name));
    } else if (auto* found = std::get_if<ice::Agent::CandidateFound>(&*event)) {
      events_.emplace_back(std::move(*found));
    } else if (auto* complete = std::get_if<ice::Agent::GatheringComplete>(&*event)) {
      events_.emplace_back(*complete);
    } else if (auto* selected = std::get_if<ice::Agent::PairSelected>(&*event)) {
      events_.emplace_back(*selected);
    }
  }
  while (const auto event = dtls_ ? dtls_->take_event() : std::nullopt) on_dtls_event(now, *event);
  while (auto event = association_.take_event()) {
    if (auto* arrival = std::get_if<ChannelArrived>(&*event)) events_.emplace_back(std::move(*arrival));
    // Of a peer's two last words one may be lost.
    if (std::holds_alternative<SctpClosed>(*event)) end(now, PeerConnectionState::closed);
  }
  while (auto event = rtp_ ? rtp_->take_event() : std::nullopt) on_rtp_event(std::move(*event));
}

void ProtocolStack::on_ice_state(Instant now, ice::State state) {
  if (has_ended() || !dtls_) return;
  if (state == ice::State::failed) return end(now, PeerConnectionState::failed);
  if (state == ice::State::connected) {
    // The time runs from the first connected path and isn't extended when the path is lost and
    // found again: connected at 2 s, the handshake has to be done by 32 s.
    if (!handshake_end_ && !dtls_->is_connected()) handshake_end_ = now + handshake_patience;
    dtls_->start(now);
  }
  update_state();
}

void ProtocolStack::on_dtls_event(Instant now, const DtlsEvent& event) {
  if (has_ended()) return;
  if (std::holds_alternative<DtlsClosed>(event)) return end(now, PeerConnectionState::closed);
  if (std::holds_alternative<DtlsFailed>(event)) return end(now, PeerConnectionState::failed);
  // Whatever is neither an end nor a failure counts as the finished handshake. With handshake_end_
  // left set, on_deadline would fail a working connection later.
  handshake_end_.reset();
  start_media();
  if (agreement_->data) {
    association_.start(now, agreement_->begins_dtls ? DtlsRole::active : DtlsRole::passive, 5000,
                       agreement_->data->port);
  }
  update_state();
}

void ProtocolStack::start_media() {
  const auto keys = dtls_->srtp_keys();
  if (!keys || agreement_->media.empty()) return;
  protection_.emplace(*keys);
  rtp_.emplace(interceptors_, cname_, agreement_->media, *protection_);
  for (const auto& track : outgoing_tracks_) {
    // The sequence number is in place before is_live tells that the track can be used.
    track->next_sequence = rtp_->next_sequence(track->ssrc);
    track->is_live = true;
  }
}

// A section indexes incoming_tracks_ directly. end clears the queues and the session together, so
// no packet comes for a queue that is gone.
void ProtocolStack::on_rtp_event(RtpEvent event) {
  if (auto* received = std::get_if<PacketReceived>(&event)) {
    incoming_tracks_[received->section].send_over_oldest(std::move(received->packet));
  } else if (const auto* request = std::get_if<KeyFrameRequested>(&event)) {
    for (const auto& track : outgoing_tracks_) {
      if (track->ssrc == request->ssrc) track->key_frame_wanted.notify();
    }
  }
}

// Needs dtls_, and a connection that hasn't ended: both callers check this, or a late event could
// turn closed back into connecting. A path without a finished handshake still counts as
// connecting.
void ProtocolStack::update_state() {
  switch (agent_.state()) {
    case ice::State::connected:
      return set_state(dtls_->is_connected() ? PeerConnectionState::connected : PeerConnectionState::connecting);
    case ice::State::disconnected:
      return set_state(PeerConnectionState::disconnected);
    default:
      return set_state(PeerConnectionState::connecting);
  }
}

void ProtocolStack::set_state(PeerConnectionState state) {
  if (std::exchange(state_, state) != state) events_.emplace_back(state);
}

// Only the first end counts, so a failure after a close changes nothing.
void ProtocolStack::end(Instant now, PeerConnectionState how) {
  if (has_ended()) return;
  // close comes here without passing through settle, and take_datagram needs the time for leave.
  now_ = now;
  handshake_end_.reset();
  if (how == PeerConnectionState::failed) {
    association_.fail(now);
  } else {
    association_.close(now);
  }
  if (dtls_) {
    // The association's last packets go into DTLS before it closes, as no data may follow its
    // closing alert.
    while (const auto packet = association_.take_packet()) {
      // Nobody acknowledges the last word, and to a browser it alone says that the channels are closed.
      for (int i = 0; i < 3; ++i) dtls_->send(*packet);
    }
    dtls_->close();
  }
  rtp_.reset();
  // Dropping the senders is how the readers of the remote tracks learn that they have ended.
  incoming_tracks_.clear();
  for (const auto& track : outgoing_tracks_) {
    track->is_live = false;
    track->receiver = {};
  }
  goodbye_end_ = now + std::chrono::seconds(1);
  set_state(how);
}

std::optional<ice::Agent::Datagram> ProtocolStack::take_datagram() {
  // Kept as a member because the returned datagram only points at these bytes. The agent's own
  // messages go ahead of all payload.
  message_ = agent_.take_datagram();
  if (message_) return ice::Agent::Datagram{message_->destination, message_->bytes};
  // Without a path the payloads are taken and dropped, so an ended connection still runs empty and
  // gets to leave.
  while (const auto payload = next_payload()) {
    if (const auto datagram = agent_.wrap(*payload)) return datagram;  // else there is no path
  }
  if (!goodbye_end_) return std::nullopt;
  leave(now_);
  // leave has reset goodbye_end_, so this goes only one call deeper, to fetch what the agent sends
  // on closing.
  return take_datagram();
}

/// Gives up the path, once nothing is left to be sent there.
void ProtocolStack::leave(Instant now) {
  goodbye_end_.reset();
  agent_.close(now);
}

/// What waits longest is left where it is until the network has room: there, urgent messages can still overtake it.
std::optional<BytesView> ProtocolStack::next_payload() {
  // Media go ahead of channels. Each packet taken from a track is turned into a datagram and
  // handed out before the next one is touched.
  if (rtp_) {
    if (const auto datagram = rtp_->take_datagram()) return datagram;
    for (const auto& track : outgoing_tracks_) {
      while (const auto packet = track->receiver.try_take()) {
        rtp_->send(now_, track->ssrc, **packet);
        if (const auto datagram = rtp_->take_datagram()) return datagram;
      }
    }
  }
  if (!dtls_) return std::nullopt;
  if (const auto datagram = dtls_->take_datagram()) return datagram;
  while (const auto packet = association_.take_packet()) {
    dtls_->send(*packet);
    if (const auto datagram = dtls_->take_datagram()) return datagram;
  }
  return std::nullopt;
}

std::optional<ProtocolStack::Event> ProtocolStack::take_event() {
  if (events_.empty()) return std::nullopt;
  Event event = std::move(events_.front());
  events_.pop_front();
  return event;
}

}  // namespace zelto::rtc
