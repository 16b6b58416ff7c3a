#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <tl/expected.hpp>
#include <vector>

#include "async/cell.hpp"
#include "async/task.hpp"
#include "rtc/endpoint.hpp"
#include "rtc/ice/agent.hpp"
#include "rtc/peer_connection_state.hpp"
#include "rtc/rtp/interceptors.hpp"
#include "rtc/rtp/remote_track.hpp"
#include "rtc/sctp/data_channel.hpp"
#include "rtc/sdp/description.hpp"
#include "rtc/sdp/media_engine.hpp"
#include "rtc/track_sender.hpp"
#include "rtc/transport_runtime.hpp"

namespace zelto::rtc {

enum class GatheringState : std::uint8_t { fresh, gathering, complete };

/// Hears what happens on a connection, on the runtime's thread: it must not wait. It is released after the last event,
/// which is `failed` or `closed`.
class PeerConnectionHandler {
public:
  virtual ~PeerConnectionHandler() = default;

  /// The local description holds the candidate already.
  virtual void on_candidate(ice::CandidateRecord candidate) {}
  virtual void on_gathering_state(GatheringState state) {}
  virtual void on_connection_state(PeerConnectionState state) {}
  /// A channel that the peer opened. Dropping it closes it.
  virtual void on_data_channel(DataChannel channel) {}
  /// Comes when both descriptions are set and the peer's one sends on a line.
  virtual void on_track(RemoteTrack track) {}
};

struct PeerConnectionOptions {
  MediaEngine media_engine;
  Interceptors interceptors;
  std::vector<ice::Server> ice_servers;
  ice::Settings ice;
  std::shared_ptr<PeerConnectionHandler> handler;
  std::string bind_address = "0.0.0.0:0";
  std::shared_ptr<TransportRuntime> runtime;  // else the default one
};

/// A connection to another computer or to a browser, for video, sound and messages that nobody else can read. Both
/// sides exchange one offer and one answer by any road, and candidates as they come.
///
/// Its functions can be called on every thread and return at once; only `close` waits. Dropping the connection closes
/// it, too, as far as that goes at once, and nothing of it is left then: so hold no lock that a handler takes. Only a
/// handler that drops a connection itself leaves the rest to the runtime's thread.
class PeerConnection {
public:
  /// What is refused, and why.
  template <class T = void>
  using Result = tl::expected<T, std::string>;

  /// Throws an `EngineError` for servers that make no sense, and when the socket cannot be bound.
  explicit PeerConnection(PeerConnectionOptions options);
  ~PeerConnection();
  PeerConnection(const PeerConnection&) = delete;
  PeerConnection& operator=(const PeerConnection&) = delete;

  // Before the offer is created or answered:
  /// Asks the peer for video or sound.
  void add_receiver(MediaKind kind);
  /// Sends on the first line of this kind on which the peer receives.
  TrackSender add_track(TrackNames names);

  /// At any time. The first one stands before the offer is created, or the offer leaves no room for channels.
  DataChannel create_data_channel(ChannelSettings settings);

  Result<SessionDescription> create_offer();
  /// After the peer's offer was set.
  Result<SessionDescription> create_answer();
  /// Takes what one of the two gave, and starts to gather candidates.
  Result<> set_local_description(const SessionDescription& description);
  /// Takes what `read_description` made of the peer's text.
  Result<> set_remote_description(const SessionDescription& description);
  /// What was set, with the candidates found until now: `write_description` makes the text for the peer.
  std::optional<SessionDescription> local_description() const;

  /// At any time. False for malformed text; all else is accepted, and ignored when it is of no use.
  bool add_remote_candidate(std::string_view line);

  const async::Cell<PeerConnectionState>& state() const;
  /// The certificates that the peer showed (DER), its own one first. Empty until the connection stands.
  std::vector<Bytes> peer_certificate_chain() const;
  /// The path that carries everything, once there is one.
  std::optional<ice::Agent::SelectedPair> selected_pair() const;

  /// Asks the peer for a whole picture on a line where it sends.
  void request_key_frame(std::string_view mid);

  /// Says goodbye and waits until the socket is free. It may be called again, and goes on when nobody waits.
  async::Awaitable<> close();

private:
  struct Shared;

  const std::shared_ptr<TransportRuntime> runtime_;
  Endpoint socket_address_;
  std::shared_ptr<Shared> shared_;
  async::Task<> task_;
};

}  // namespace zelto::rtc
