#include "peer/transport/peer_transport.hpp"

#include <optional>
#include <utility>

#include "async/blocking.hpp"
#include "async/race.hpp"
#include "peer/transport/description_text.hpp"
#include "peer/transport/relay_servers.hpp"
#include "peer/transport/transport_error.hpp"
#include "rtc/rtp/header_extensions.hpp"

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;
using Kind = TransportError::Kind;

constexpr Duration gathering_limit = 3s;
/// Better addresses than that of the first relay may come soon after it.
constexpr Duration gathering_minimum = 120ms;

/// Passes on what the connection tells. What nobody takes in time is dropped, which closes a channel.
class TransportEventHandler : public rtc::PeerConnectionHandler {
public:
  explicit TransportEventHandler(PeerTransport& transport) : gathering_(transport.gathering) {
    std::tie(channels_, transport.incoming_channels) = ends<rtc::DataChannel>(4);
    std::tie(tracks_, transport.remote_tracks) = ends<rtc::RemoteTrack>(4);
    std::tie(candidates_, transport.local_candidates) = ends<rtc::ice::CandidateRecord>(128);
  }

  void on_candidate(rtc::ice::CandidateRecord candidate) override {
    const bool is_relay = candidate.candidate.find(" typ relay") != std::string::npos;
    candidates_.try_send(std::move(candidate));
    if (is_relay) gathering_.update([](GatheringProgress& progress) { progress.has_relay = true; });
  }
  void on_gathering_state(rtc::GatheringState state) override {
    if (state != rtc::GatheringState::complete) return;
    gathering_.update([](GatheringProgress& progress) { progress.is_complete = true; });
  }
  void on_data_channel(rtc::DataChannel channel) override { channels_.try_send(std::move(channel)); }
  void on_track(rtc::RemoteTrack track) override { tracks_.try_send(std::move(track)); }

private:
  template <class T>
  static std::pair<async::QueueSender<T>, async::QueueReceiver<T>> ends(std::size_t capacity) {
    auto [sender, receiver] = async::make_queue<T>(capacity);
    return {std::move(sender), std::move(receiver)};
  }

  async::Cell<GatheringProgress> gathering_;
  async::QueueSender<rtc::DataChannel> channels_;
  async::QueueSender<rtc::RemoteTrack> tracks_;
  async::QueueSender<rtc::ice::CandidateRecord> candidates_;
};

rtc::MediaEngine make_media_engine() {
  namespace extension = rtc::header_extension;
  rtc::MediaEngine engine;
  engine.register_default_codecs();
  for (const auto uri : {extension::mid, extension::stream_id, extension::repaired_stream_id}) {
    engine.register_header_extension(rtc::MediaKind::video, uri);
  }
  for (const auto kind : {rtc::MediaKind::video, rtc::MediaKind::audio}) {
    engine.register_feedback(kind, "transport-cc");
    engine.register_header_extension(kind, extension::transport_sequence);
  }
  return engine;
}

constexpr rtc::Interceptors interceptors{
    .arrival_feedback = 100ms,
    .receiver_reports = 1s,
    .sender_reports = 1s,
    .nacks = 100ms,
    .nack_history = 512,
    .nack_buffer = 1024,
};

/// Sessions start faster than with the usual waits for a better path.
rtc::ice::Settings ice_settings(bool relay_only) {
  rtc::ice::Settings settings;
  settings.policy = relay_only ? rtc::ice::TransportPolicy::relay : rtc::ice::TransportPolicy::all;
  settings.check_interval = 40ms;
  settings.peer_reflexive_wait = relay_only ? 0ms : 100ms;
  settings.relayed_wait = relay_only ? 0ms : 450ms;
  return settings;
}

/// What a connection leaves behind is cleared away by the thread that all connections share. The end of the last
/// reference waits for that, so it never comes on a thread of a session.
std::shared_ptr<rtc::PeerConnection> make_connection(rtc::PeerConnectionOptions options) {
  auto connection = std::make_unique<rtc::PeerConnection>(std::move(options));
  return {connection.release(), [](rtc::PeerConnection* last) {
            async::run_blocking([last = std::shared_ptr<rtc::PeerConnection>(last)]() mutable { last.reset(); });
          }};
}

async::Awaitable<std::optional<StreamTurn>> find_stream_relays(std::string bind_address,
                                                               std::vector<rtc::ice::Server> servers) {
  try {
    // The certificates to trust are read from files.
    co_return co_await async::blocking([=] { return build_stream_turn_runtime(bind_address, servers); });
  } catch (const EngineError& error) {
    throw TransportError(Kind::stream_turn_failed, error.what());
  }
}

}  // namespace

async::Awaitable<PeerTransport> build_peer_transport(TransportConfig config) {
  PeerTransport transport;
  transport.relay_only = config.relay_only;
  rtc::PeerConnectionOptions options;
  options.ice_servers = prepare_ice_servers(config.ice_servers, config.relay_only);
  if (auto streams = co_await find_stream_relays(config.bind_address, options.ice_servers)) {
    options.ice_servers = std::move(streams->servers);
    options.runtime = transport.stream_turn_runtime = std::move(streams->runtime);
  }
  options.media_engine = make_media_engine();
  options.interceptors = interceptors;
  options.ice = ice_settings(config.relay_only);
  options.handler = std::make_shared<TransportEventHandler>(transport);
  options.bind_address = std::move(config.bind_address);
  try {
    transport.peer_connection = make_connection(std::move(options));
  } catch (const EngineError& error) {
    throw TransportError(Kind::web_rtc, error.what());
  }
  co_return transport;
}

async::Awaitable<std::string> wait_for_local_candidates(PeerTransport& transport,
                                                        const rtc::SessionDescription& description) {
  auto changes = transport.gathering.values();
  if (const auto set = transport.peer_connection->set_local_description(description); !set) {
    throw TransportError(Kind::web_rtc, set.error());
  }
  const Instant start = SteadyClock::now();
  while (true) {
    const GatheringProgress progress = transport.gathering.get();
    const Instant end = start + (progress.has_relay ? gathering_minimum : gathering_limit);
    if (progress.is_complete || SteadyClock::now() >= end) break;
    co_await async::race(changes, async::at(end));
  }

  std::string text = rtc::write_description(transport.peer_connection->local_description().value());
  const CandidateCounts counts = count_ice_candidates(text);
  if (transport.relay_only && counts.relay == 0) throw TransportError(Kind::no_relay_candidate);
  if (counts.total == 0) throw TransportError(Kind::gathering_ended);
  co_return text;
}

bool transport_is_connected(const PeerTransport& transport) {
  return transport.peer_connection->state().get() == rtc::PeerConnectionState::connected;
}

std::string_view transport_name_for_log(const PeerTransport& transport) {
  const auto& runtime = transport.stream_turn_runtime;
  switch (runtime ? runtime->stream_protocol() : StreamProtocol::none) {
    case StreamProtocol::tcp:
      return "tcp";
    case StreamProtocol::tls:
      return "tls";
    case StreamProtocol::none:
      break;
  }
  return "udp";
}

Digest remote_certificate_sha256(const rtc::PeerConnection& connection) {
  const auto chain = connection.peer_certificate_chain();
  if (chain.empty() || chain.front().empty()) throw TransportError(Kind::missing_dtls_fingerprint);
  return sha256(chain.front());
}

async::Awaitable<> close_peer_transport(PeerTransport& transport) {
  // Its last words to the relays still need their connections.
  co_await transport.peer_connection->close();
  if (!transport.stream_turn_runtime) co_return;
  try {
    co_await shutdown_stream_turn(transport.stream_turn_runtime);
  } catch (const EngineError& error) {
    throw TransportError(Kind::stream_turn_failed, error.what());
  }
}

}  // namespace zelto::peer
