#pragma once

#include <string>
#include <vector>

#include "async/awaitable.hpp"
#include "peer/transport/peer_transport.hpp"
#include "rtc/sctp/data_channel.hpp"
#include "wire/service_records.hpp"

namespace zelto::peer {

inline constexpr std::string_view control_channel_label = "zelto-control-v1";

/// What a viewer has for its host before anybody answers.
struct ViewerOffer {
  rtc::DataChannel control_channel;
  std::string description;
};

/// A transport that was made before its session, with its first words to a peer that is not known yet.
struct PreparedTransport {
  PeerTransport transport;
  rtc::DataChannel control_channel;
  std::string local_offer;
};

/// The transport of a session under its relay policy, which `relay_only_enabled` tells. Throws an `EngineError`.
async::Awaitable<PeerTransport> create_session_transport(std::vector<wire::IceServer> servers, bool relay_only);

/// Asks for the host's screen on a new transport. Throws an `EngineError`.
async::Awaitable<ViewerOffer> make_viewer_offer(PeerTransport& transport);

/// Whoever calls it sets a limit. Throws an `EngineError`.
async::Awaitable<PreparedTransport> build_ready_transport(std::vector<wire::IceServer> servers, bool relay_only);

}  // namespace zelto::peer
