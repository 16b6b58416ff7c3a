/*
 * Wraps the default transport runtime so that its UDP sockets drop datagrams at random. Each
 * wrapped socket draws once per datagram, on sending and on receiving, and passes the rest to the
 * inner socket. Callers see no error for a loss, just as on a real network.
 */
#pragma once

#include <cstring>
#include <memory>
#include <random>
#include <utility>

#include "rtc/transport_runtime.hpp"

namespace zelto::rtc {

/// A network that loses a share of the datagrams in both directions.
class LossyRuntime : public TransportRuntime {
public:
  explicit LossyRuntime(double loss) : loss_(loss) {}

  std::string_view name() const override { return "lossy"; }
  async::Executor executor() const override { return inner_->executor(); }

  std::variant<std::unique_ptr<TransportUdpSocket>, SocketError> wrap_udp_socket(
      boost::asio::ip::udp::socket socket) override {
    auto wrapped = inner_->wrap_udp_socket(std::move(socket));
    if (auto* inner = std::get_if<0>(&wrapped)) return std::make_unique<Socket>(std::move(*inner), loss_);
    return wrapped;
  }

private:
  class Socket : public TransportUdpSocket {
  public:
    Socket(std::unique_ptr<TransportUdpSocket> inner, double loss) : inner_(std::move(inner)), is_lost_(loss) {}

    Endpoint local_address() const override { return inner_->local_address(); }
    // One datagram per transmit, so that one draw in try_send loses one datagram and not a whole
    // batch.
    std::size_t max_transmit_segments() const override { return 1; }
    async::WatchList& room() override { return inner_->room(); }
    async::WatchList& arrivals() override { return inner_->arrivals(); }

    SendResult try_send(const Transmit& transmit) override {
      if (is_lost_(random_)) return Sent{};
      return inner_->try_send(transmit);
    }

    ReceiveResult try_receive(std::span<std::uint8_t> storage) override {
      while (true) {
        ReceiveResult result = inner_->try_receive(storage);
        auto* received = std::get_if<Received>(&result);
        if (received == nullptr) return result;
        std::uint8_t* kept = storage.data();
        // One receive may bring several datagrams. Those that survive close up at the front of
        // storage; source and target can overlap there, hence memmove.
        while (!received->contents.empty()) {
          const BytesView datagram = received->take();
          if (is_lost_(random_)) continue;
          std::memmove(kept, datagram.data(), datagram.size());
          kept += datagram.size();
        }
        received->contents = BytesView(storage.data(), kept);
        // If all were lost, the loop reads again instead of returning an empty result; it ends
        // when the inner socket has nothing more to give.
        if (!received->contents.empty()) return result;
      }
    }

  private:
    std::unique_ptr<TransportUdpSocket> inner_;
    std::bernoulli_distribution is_lost_;
    // The fixed seed gives each socket the same series of draws.
    std::minstd_rand random_{1};
  };

  const double loss_;
  const std::shared_ptr<TransportRuntime> inner_ = default_transport_runtime();
};

}  // namespace zelto::rtc
