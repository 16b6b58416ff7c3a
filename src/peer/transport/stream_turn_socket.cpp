#include "peer/transport/stream_turn_socket.hpp"

#include <algorithm>

namespace zelto::peer {
namespace {

constexpr std::size_t received_capacity = 512;

}  // namespace

ZeltoStreamTurnSocket::ZeltoStreamTurnSocket(const async::Executor& executor,
                                             std::unique_ptr<rtc::TransportUdpSocket> inner,
                                             const std::vector<StreamTurnEndpoint>& endpoints,
                                             std::shared_ptr<StreamTurnActivity> activity)
    : inner_(std::move(inner)), shared_(std::make_shared<StreamSocket>()) {
  auto received = async::make_queue<StreamDatagram>(received_capacity);
  received_ = std::move(received.receiver);
  shared_->udp = inner_.get();
  shared_->received = std::move(received.sender);
  shared_->activity = std::move(activity);
  for (const StreamTurnEndpoint& endpoint : endpoints) {
    streams_.push_back(TurnStream::start(executor, endpoint, shared_));
  }
}

ZeltoStreamTurnSocket::~ZeltoStreamTurnSocket() {
  shared_->udp = nullptr;
  for (const auto& stream : streams_) stream->stop();
}

rtc::SendResult ZeltoStreamTurnSocket::try_send(const rtc::Transmit& transmit) {
  const auto stream = std::ranges::find(streams_, transmit.destination, &TurnStream::mapped_address);
  return stream != streams_.end() ? (*stream)->try_send(transmit) : inner_->try_send(transmit);
}

rtc::ReceiveResult ZeltoStreamTurnSocket::try_receive(std::span<std::uint8_t> storage) {
  if (storage.empty()) return rtc::SocketError{std::errc::invalid_argument, "No receive storage"};
  if (const auto datagram = received_.try_take(); datagram && *datagram) {
    const auto& [contents, source] = **datagram;
    if (contents.size() > storage.size()) {
      return rtc::SocketError{std::errc::message_size, "TURN receive storage is too small"};
    }
    std::ranges::copy(contents, storage.begin());
    return rtc::Received{source, storage.first(contents.size()), contents.size()};
  }
  rtc::ReceiveResult result = inner_->try_receive(storage);
  if (std::holds_alternative<rtc::Received>(result)) shared_->activity->has_received_udp = true;
  return result;
}

}  // namespace zelto::peer
