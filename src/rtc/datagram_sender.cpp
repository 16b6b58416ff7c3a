/*
 * Gathers datagrams in one buffer while they share destination and segment size, and passes it to
 * the socket when the next does not fit or `flush` is called.
 */
#include "rtc/datagram_sender.hpp"

namespace zelto::rtc {
namespace {

constexpr std::size_t largest_payload = 65'507;  // of one call, headers of the network left out

}  // namespace

// Only to be asked while something is held, since the segment size may be zero otherwise. After
// "aa", "bb", "c" the remainder is 5 % 2 = 1, so nothing more joins.
bool DatagramSender::joins(const Endpoint& destination, std::size_t size) const {
  // A datagram that is shorter than the first is the last one.
  return joined_.size() % segment_size_ == 0 && size <= segment_size_ && size != 0 && destination == destination_ &&
         joined_.size() / segment_size_ < socket_.max_transmit_segments() && joined_.size() + size <= largest_payload;
}

bool DatagramSender::send(const Endpoint& destination, BytesView datagram) {
  if (joined_.empty() || !joins(destination, datagram.size())) {
    // On failure the new datagram is not taken, and the held ones keep their destination and size.
    if (!flush()) return false;
    destination_ = destination;
    segment_size_ = datagram.size();
  }
  append(joined_, datagram);
  return true;
}

bool DatagramSender::flush() {
  if (joined_.empty()) return true;
  const SendResult result = socket_.try_send({destination_, joined_, segment_size_});
  if (std::holds_alternative<NotNow>(result)) return false;
  // A refused buffer is dropped whole and noted once.
  if (const auto* error = std::get_if<SocketError>(&result)) refusals_.push_back({destination_, *error});
  joined_.clear();
  return true;
}

std::optional<DatagramSender::Refusal> DatagramSender::take_refusal() {
  if (refusals_.empty()) return std::nullopt;
  Refusal next = std::move(refusals_.front());
  refusals_.pop_front();
  return next;
}

}  // namespace zelto::rtc
