#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string_view>
#include <vector>

#include "async/awaitable.hpp"
#include "peer/transport/turn_stream.hpp"
#include "rtc/ice/server.hpp"
#include "rtc/transport_runtime.hpp"

namespace zelto::peer {

/// Brings TURN servers that are reached over TCP or TLS to the WebRTC stack, which only knows UDP: each has an address
/// that nobody else can have, and what the stack sends there goes through a connection to the server.
class ZeltoStreamTurnRuntime : public rtc::TransportRuntime {
public:
  explicit ZeltoStreamTurnRuntime(std::vector<StreamTurnEndpoint> endpoints)
      : endpoints_(std::move(endpoints)), inner_(rtc::default_transport_runtime()) {}

  const std::vector<StreamTurnEndpoint>& endpoints() const { return endpoints_; }
  /// Of the connection that was made last.
  StreamProtocol stream_protocol() const { return activity_->latest_connection; }

  std::string_view name() const override { return "zelto-stream-turn"; }
  async::Executor executor() const override { return inner_->executor(); }
  Instant now() const override { return inner_->now(); }
  std::variant<std::unique_ptr<rtc::TransportUdpSocket>, rtc::SocketError> wrap_udp_socket(
      boost::asio::ip::udp::socket socket) override;

private:
  friend async::Awaitable<> shutdown_stream_turn(std::shared_ptr<ZeltoStreamTurnRuntime> runtime);

  const std::vector<StreamTurnEndpoint> endpoints_;
  const std::shared_ptr<rtc::TransportRuntime> inner_;
  const std::shared_ptr<StreamTurnActivity> activity_ = std::make_shared<StreamTurnActivity>();
  std::mutex mutex_;
  std::vector<std::weak_ptr<TurnStream>> streams_;
};

struct StreamTurn {
  std::shared_ptr<ZeltoStreamTurnRuntime> runtime;
  std::vector<rtc::ice::Server> servers;  // as the stack has to know them
};

/// Nothing when the stack can reach every server by itself. Without `tls`, the system says whom to trust. Throws an
/// `EngineError` for servers that cannot be reached in any way.
std::optional<StreamTurn> build_stream_turn_runtime(std::string_view local_bind_address,
                                                    std::vector<rtc::ice::Server> servers, TlsContext tls = nullptr);

/// Ends every connection, once what was sent is written. Call it when the stack has closed. Throws an `EngineError`
/// when that takes too long.
async::Awaitable<> shutdown_stream_turn(std::shared_ptr<ZeltoStreamTurnRuntime> runtime);

}  // namespace zelto::peer
