#pragma once

#include <memory>
#include <vector>

#include "async/queue.hpp"
#include "peer/transport/turn_stream.hpp"
#include "rtc/transport_runtime.hpp"

namespace zelto::peer {

/// A UDP socket whose datagrams to some addresses take another way.
class ZeltoStreamTurnSocket : public rtc::TransportUdpSocket {
public:
  ZeltoStreamTurnSocket(const async::Executor& executor, std::unique_ptr<rtc::TransportUdpSocket> inner,
                        const std::vector<StreamTurnEndpoint>& endpoints, std::shared_ptr<StreamTurnActivity> activity);
  ~ZeltoStreamTurnSocket() override;

  const std::vector<std::shared_ptr<TurnStream>>& streams() const { return streams_; }

  rtc::Endpoint local_address() const override { return inner_->local_address(); }

  rtc::SendResult try_send(const rtc::Transmit& transmit) override;
  std::size_t max_transmit_segments() const override { return inner_->max_transmit_segments(); }
  async::WatchList& room() override { return inner_->room(); }

  rtc::ReceiveResult try_receive(std::span<std::uint8_t> storage) override;
  async::WatchList& arrivals() override { return inner_->arrivals(); }

private:
  const std::unique_ptr<rtc::TransportUdpSocket> inner_;
  const std::shared_ptr<StreamSocket> shared_;
  async::QueueReceiver<StreamDatagram> received_;
  std::vector<std::shared_ptr<TurnStream>> streams_;
};

}  // namespace zelto::peer
