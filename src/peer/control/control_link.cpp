#include "peer/control/control_link.hpp"

#include "async/race.hpp"
#include "base/error.hpp"

namespace zelto::peer {

bool is_control_channel(const rtc::ChannelSettings& settings) {
  return settings.label == control_channel_label && settings.ordered && !settings.max_packet_lifetime &&
         !settings.max_retransmits && settings.protocol.empty() && !settings.negotiated;
}

async::Awaitable<> until_open(rtc::DataChannel& channel) {
  const auto event = co_await channel.next_event();
  require(event && std::holds_alternative<rtc::ChannelOpened>(*event),
          "Control transport failed before authentication");
}

async::Awaitable<async::Sent> ControlLink::send(BytesView record, Duration limit) {
  auto ready = co_await async::race(channel_.room(record.size() + wire::record_overhead), async::after(limit));
  auto* const room = std::get_if<0>(&ready);
  if (room == nullptr) co_return async::Sent::full;
  bool is_sent = false;
  records_.seal_and_enqueue(record,
                            [&](Bytes&& sealed) noexcept { is_sent = std::move(*room).send(std::move(sealed)); });
  co_return is_sent ? async::Sent::yes : async::Sent::closed;
}

async::Awaitable<SecretBytes> ControlLink::receive() {
  while (const auto event = co_await channel_.next_event()) {
    if (std::holds_alternative<rtc::ChannelClosed>(*event)) break;
    const auto* const message = std::get_if<rtc::ChannelMessage>(&*event);
    if (message == nullptr) continue;
    constexpr std::size_t largest = wire::max_record_plaintext + wire::record_overhead;
    require(!message->is_text && message->bytes.size() <= largest, "Invalid remote control record");
    SecretBytes record;
    records_.open(message->bytes, record);
    co_return record;
  }
  throw EngineError("Remote control transport closed");
}

}  // namespace zelto::peer
