#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "async/awaitable.hpp"
#include "async/cell.hpp"
#include "async/queue.hpp"
#include "base/crypto.hpp"
#include "peer/transport/stream_turn_runtime.hpp"
#include "rtc/peer_connection.hpp"
#include "wire/service_records.hpp"

namespace zelto::peer {

struct TransportConfig {
  std::string bind_address = "0.0.0.0:0";
  std::vector<wire::IceServer> ice_servers;
  bool relay_only = false;
};

/// How far the search for addresses of this side has come.
struct GatheringProgress {
  bool has_relay = false;
  bool is_complete = false;
};

/// The connection of one session to the other computer, and what arrives on it.
struct PeerTransport {
  std::shared_ptr<rtc::PeerConnection> peer_connection;  // whoever drops it last need not wait for its end
  async::QueueReceiver<rtc::DataChannel> incoming_channels;
  async::QueueReceiver<rtc::RemoteTrack> remote_tracks;
  async::QueueReceiver<rtc::ice::CandidateRecord> local_candidates;
  async::Cell<GatheringProgress> gathering;
  std::shared_ptr<ZeltoStreamTurnRuntime> stream_turn_runtime;  // none: all relays are reached over UDP
  bool relay_only = false;
};

// Failures are thrown as `TransportError`.

async::Awaitable<PeerTransport> build_peer_transport(TransportConfig config);

/// Takes what the connection made, an offer or an answer, looks for addresses for some time and gives the text for the
/// peer.
async::Awaitable<std::string> wait_for_local_candidates(PeerTransport& transport,
                                                        const rtc::SessionDescription& description);

bool transport_is_connected(const PeerTransport& transport);

/// "udp", "tcp" or "tls": how the latest relay was reached.
std::string_view transport_name_for_log(const PeerTransport& transport);

/// The digest of the certificate that the peer showed.
Digest remote_certificate_sha256(const rtc::PeerConnection& connection);

/// Takes leave of the peer and of the relays. Whoever calls it sets a limit.
async::Awaitable<> close_peer_transport(PeerTransport& transport);

}  // namespace zelto::peer
