#include "peer/transport/stream_turn_runtime.hpp"

#include <fmt/format.h>

#include <boost/asio/ssl/context.hpp>

#include "async/race.hpp"
#include "base/error.hpp"
#include "net/tls_context.hpp"
#include "net/tls_roots.hpp"
#include "peer/transport/stream_turn_socket.hpp"
#include "rtc/addresses.hpp"

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;
using rtc::ice::Scheme;
using rtc::ice::ServerUrl;
using rtc::ice::Transport;

constexpr std::size_t most_endpoints = 8;
constexpr std::size_t most_streams = 64;
constexpr Duration udp_head_start = 1200ms;
constexpr Duration shutdown_limit = 5s;

bool needs_stream(const ServerUrl& url) {
  return url.scheme == Scheme::turns || (url.scheme == Scheme::turn && url.transport != Transport::udp);
}

/// An address of the range that is reserved for examples, so that no real server can have it.
rtc::Endpoint mapped_address(const rtc::Endpoint& local, std::size_t index) {
  const auto address = boost::asio::ip::make_address(local.address().is_v4() ? "192.0.2.1" : "2001:db8::1");
  return {address, static_cast<std::uint16_t>(40'000 + index)};
}

/// Gives every server that needs a connection its endpoint.
class Endpoints {
public:
  Endpoints(std::string_view local_bind_address, TlsContext tls, Duration start_delay)
      : local_(local_bind_address), tls_(std::move(tls)), start_delay_(start_delay) {}

  /// The URL under which the stack reaches the server.
  std::string add(const ServerUrl& url) {
    if (url.transport != Transport::tcp) throw EngineError("TURN-over-DTLS is not a TLS-over-TCP endpoint");
    if (endpoints_.size() == most_endpoints) throw EngineError("Too many stream TURN endpoints");
    const auto local = rtc::parse_endpoint(local_);
    if (!local) throw EngineError("Stream TURN requires a literal local bind address");
    const rtc::Endpoint mapped = mapped_address(*local, endpoints_.size());
    const TlsContext tls = url.scheme == Scheme::turns ? tls_context() : nullptr;
    endpoints_.push_back({{url.host, url.port, tls}, mapped, start_delay_});
    return fmt::format("turn:{}?transport=udp", rtc::to_text(mapped));
  }

  std::vector<StreamTurnEndpoint> take() { return std::move(endpoints_); }

private:
  const TlsContext& tls_context() {
    if (!tls_) {
      const auto trusted = net::load_trusted_roots();
      tls_ = std::make_shared<boost::asio::ssl::context>(net::tls_client_context(trusted.get()));
    }
    return tls_;
  }

  const std::string_view local_;
  TlsContext tls_;
  const Duration start_delay_;
  std::vector<StreamTurnEndpoint> endpoints_;
};

}  // namespace

std::optional<StreamTurn> build_stream_turn_runtime(std::string_view local_bind_address,
                                                    std::vector<rtc::ice::Server> servers, TlsContext tls) {
  std::vector<std::vector<ServerUrl>> parsed;
  bool has_udp_relay = false;
  for (const rtc::ice::Server& server : servers) {
    parsed.push_back(rtc::ice::parse_urls(server));
    for (const ServerUrl& url : parsed.back()) has_udp_relay |= url.is_relay() && !needs_stream(url);
  }

  Endpoints endpoints(local_bind_address, std::move(tls), has_udp_relay ? udp_head_start : Duration::zero());
  for (std::size_t i = 0; i < servers.size(); ++i) {
    for (std::size_t j = 0; j < parsed[i].size(); ++j) {
      if (!needs_stream(parsed[i][j])) continue;
      servers[i].urls[j] = endpoints.add(parsed[i][j]);
      servers[i].urls_over_stream.push_back(servers[i].urls[j]);
    }
  }
  auto found = endpoints.take();
  if (found.empty()) return std::nullopt;
  return StreamTurn{std::make_shared<ZeltoStreamTurnRuntime>(std::move(found)), std::move(servers)};
}

std::variant<std::unique_ptr<rtc::TransportUdpSocket>, rtc::SocketError> ZeltoStreamTurnRuntime::wrap_udp_socket(
    boost::asio::ip::udp::socket socket) {
  auto wrapped = inner_->wrap_udp_socket(std::move(socket));
  auto* const inner = std::get_if<std::unique_ptr<rtc::TransportUdpSocket>>(&wrapped);
  if (inner == nullptr) return wrapped;

  const std::lock_guard lock(mutex_);
  std::erase_if(streams_, [](const auto& stream) { return stream.expired(); });
  if (streams_.size() + endpoints_.size() > most_streams) {
    return rtc::SocketError{std::errc::not_enough_memory, "Too many live TURN streams"};
  }
  auto outer = std::make_unique<ZeltoStreamTurnSocket>(executor(), std::move(*inner), endpoints_, activity_);
  streams_.insert(streams_.end(), outer->streams().begin(), outer->streams().end());
  return outer;
}

async::Awaitable<> shutdown_stream_turn(std::shared_ptr<ZeltoStreamTurnRuntime> runtime) {
  std::vector<std::shared_ptr<TurnStream>> streams;
  {
    const std::lock_guard lock(runtime->mutex_);
    for (const auto& weak : runtime->streams_) {
      if (auto stream = weak.lock()) streams.push_back(std::move(stream));
    }
  }
  for (const auto& stream : streams) stream->stop();
  const Instant end = SteadyClock::now() + shutdown_limit;
  for (const auto& stream : streams) {
    auto ended = stream->has_ended().values();
    bool has_ended = false;
    while (!has_ended) {
      const auto ready = co_await async::race(ended, async::at(end));
      if (ready.index() == 1) throw EngineError("TURN stream shutdown timed out");
      has_ended = std::get<0>(ready);
    }
  }
}

}  // namespace zelto::peer
