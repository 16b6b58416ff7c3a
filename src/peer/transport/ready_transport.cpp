#include "peer/transport/ready_transport.hpp"

#include <utility>

#include "base/error.hpp"
#include "peer/transport/relay_servers.hpp"

namespace zelto::peer {

async::Awaitable<PeerTransport> create_session_transport(std::vector<wire::IceServer> servers, bool relay_only) {
  try {
    TransportConfig config{.ice_servers = std::move(servers), .relay_only = relay_only};
    if (relay_only && turn_tcp_only()) {
      config.ice_servers = turn_tcp_servers(config.ice_servers);
      config.bind_address = "127.0.0.1:0";
    }
    co_return co_await build_peer_transport(std::move(config));
  } catch (const EngineError&) {
    throw EngineError("Cannot create the native WebRTC transport");
  }
}

async::Awaitable<ViewerOffer> make_viewer_offer(PeerTransport& transport) {
  transport.peer_connection->add_receiver(rtc::MediaKind::video);
  rtc::DataChannel control =
      transport.peer_connection->create_data_channel({.label = std::string(control_channel_label)});
  const auto offer = transport.peer_connection->create_offer();
  if (!offer) throw EngineError("Cannot create the connection offer");
  std::string description = co_await wait_for_local_candidates(transport, *offer);
  co_return ViewerOffer{std::move(control), std::move(description)};
}

async::Awaitable<PreparedTransport> build_ready_transport(std::vector<wire::IceServer> servers, bool relay_only) {
  PeerTransport transport = co_await create_session_transport(std::move(servers), relay_only);
  ViewerOffer offer = co_await make_viewer_offer(transport);
  co_return PreparedTransport{std::move(transport), std::move(offer.control_channel), std::move(offer.description)};
}

}  // namespace zelto::peer
