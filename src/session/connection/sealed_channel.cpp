#include "session/connection/sealed_channel.hpp"

#include "async/race.hpp"
#include "base/error.hpp"

namespace zelto::session {

async::Awaitable<async::Sent> SealedChannel::send_behind(std::size_t most_ahead, BytesView record, Duration limit) {
  auto ready =
      co_await async::race(channel_.room(record.size() + wire::record_overhead, most_ahead), async::after(limit));
  auto* const room = std::get_if<0>(&ready);
  if (room == nullptr) co_return async::Sent::full;
  bool is_sent = false;
  records_.seal_and_enqueue(record,
                            [&](Bytes&& sealed) noexcept { is_sent = std::move(*room).send(std::move(sealed)); });
  co_return is_sent ? async::Sent::yes : async::Sent::closed;
}

async::Awaitable<SecretBytes> SealedChannel::receive() {
  while (const auto event = co_await channel_.next_event()) {
    if (std::holds_alternative<rtc::ChannelClosed>(*event)) break;
    const auto* const message = std::get_if<rtc::ChannelMessage>(&*event);
    if (message == nullptr) continue;
    require(!message->is_text && message->bytes.size() <= longest_, sentences_.invalid);
    SecretBytes record;
    records_.open(message->bytes, record);
    co_return record;
  }
  throw EngineError(sentences_.closed);
}

}  // namespace zelto::session
