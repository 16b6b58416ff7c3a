#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "rtc/dtls/certificate.hpp"
#include "rtc/dtls/srtp.hpp"
#include "rtc/dtls/transport.hpp"
#include "rtc/ice/agent.hpp"
#include "rtc/outgoing_track.hpp"
#include "rtc/peer_connection_state.hpp"
#include "rtc/rtp/remote_track.hpp"
#include "rtc/rtp/session.hpp"
#include "rtc/sctp/association.hpp"
#include "rtc/sdp/negotiation.hpp"

namespace zelto::rtc {

/// All layers of one connection above its socket. Packets of video, sound and channels share one path, which ICE finds
/// and DTLS makes safe.
class ProtocolStack {
public:
  struct Settings {
    ice::Settings ice;
    std::vector<ice::Server> ice_servers;
    Interceptors interceptors;
    std::string cname;
  };

  using Event = std::variant<ice::Agent::NameWanted, ice::Agent::CandidateFound, ice::Agent::GatheringComplete,
                             ice::Agent::PairSelected, PeerConnectionState, RemoteTrack, ChannelArrived>;

  /// `call` comes from any thread, but not after this object's end, when a channel or a track has something to send. It
  /// must only pass the word on to the reactor, which then calls `on_call`. Throws an `EngineError` for servers that
  /// make no sense.
  ProtocolStack(Settings settings, const Certificate& certificate, const std::function<void()>& call);

  const ice::Credentials& credentials() const { return agent_.local_credentials(); }
  /// For the channels and tracks of this connection.
  const std::shared_ptr<Doorbell>& doorbell() const { return association_.doorbell(); }

  void gather(Instant now, const Endpoint& socket, const std::vector<ice::Agent::Address>& own_addresses);
  void on_name(Instant now, std::string_view host, const std::vector<ice::Agent::Address>& addresses);
  /// With what both descriptions settled. The tracks are this side's.
  void start(Instant now, LocalRole role, const Agreement& agreement,
             std::vector<std::shared_ptr<OutgoingTrack>> tracks);
  void add_remote_candidate(Instant now, std::string_view line);
  void open(std::shared_ptr<Channel> channel) { association_.open(std::move(channel)); }
  void request_key_frame(std::string_view mid);

  /// What arrived; it is opened in place.
  void on_datagram(Instant now, const Endpoint& source, std::span<std::uint8_t> datagram);
  void on_send_error(Instant now, const Endpoint& destination) {
    agent_.on_send_error(now, destination);
    settle(now);
  }
  void on_call(Instant now);
  void on_deadline(Instant now);
  std::optional<Instant> deadline() const;

  /// The next datagram for the network. It holds until the next call of another function.
  std::optional<ice::Agent::Datagram> take_datagram();
  std::optional<Event> take_event();

  PeerConnectionState state() const { return state_; }
  const ice::Agent& agent() const { return agent_; }
  std::vector<Bytes> peer_chain() const { return dtls_ ? dtls_->peer_chain() : std::vector<Bytes>(); }

  /// Says goodbye to the peer and gives relayed addresses back. Send what `take_datagram` gives; whoever has time goes
  /// on until `is_over`, at most about a second.
  void close(Instant now) { end(now, PeerConnectionState::closed); }
  bool is_over() const { return has_ended() && !goodbye_end_ && agent_.is_released(); }

private:
  bool has_ended() const { return state_ == PeerConnectionState::failed || state_ == PeerConnectionState::closed; }

  void on_payload(Instant now, std::span<std::uint8_t> payload);
  void settle(Instant now);
  void on_ice_state(Instant now, ice::State state);
  void on_dtls_event(Instant now, const DtlsEvent& event);
  void on_rtp_event(RtpEvent event);
  void start_media();
  void update_state();
  void set_state(PeerConnectionState state);
  void end(Instant now, PeerConnectionState how);
  void leave(Instant now);
  std::optional<BytesView> next_payload();

  const Certificate certificate_;
  const Interceptors interceptors_;
  const std::string cname_;

  ice::Agent agent_;
  std::optional<DtlsTransport> dtls_;
  SctpAssociation association_;
  std::optional<SrtpSession> protection_;
  std::optional<RtpSession> rtp_;

  std::optional<Agreement> agreement_;
  std::vector<std::shared_ptr<OutgoingTrack>> outgoing_tracks_;
  std::vector<async::QueueSender<RtpPacket>> incoming_tracks_;  // one for each line of the agreement

  PeerConnectionState state_ = PeerConnectionState::fresh;
  std::optional<Instant> handshake_end_;   // once there is a path, the peer has to use it
  std::optional<Instant> goodbye_end_;     // while the last datagrams wait for the network
  std::optional<stun::Outgoing> message_;  // the one that was taken last
  Instant now_{};                          // of the latest input
  std::deque<Event> events_;
};

}  // namespace zelto::rtc
