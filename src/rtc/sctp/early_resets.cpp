/*
 * Splits packets that ask to end streams too early. on_sent() learns from our own acknowledgements
 * how far the peer's data has come; admit() compares that with the number in the request, and
 * passes on the rest of the packet while the request is held. After later acknowledgements, take()
 * gives the held part out once.
 */
#include "rtc/sctp/early_resets.hpp"

#include <utility>

#include "rtc/sctp/chunks.hpp"

namespace zelto::rtc {
namespace {

/// The number of the last data before a request to end streams; nothing in other changes of streams.
std::optional<std::uint32_t> data_before(BytesView change) {
  constexpr std::uint16_t outgoing_reset = 13;
  ByteReader reader(change);
  while (const auto kind = reader.u16()) {
    const auto size = reader.u16();
    if (!size || *size < 4) break;
    // The size counts the four bytes of kind and size, but not the padding: a size of 18 leaves 14
    // to read and 2 to skip.
    const auto parameter = reader.take(*size - 4U);
    if (!parameter) break;
    reader.take((4 - *size % 4) % 4);
    if (*kind != outgoing_reset) continue;
    ByteReader request(*parameter);
    request.u64();  // its own number and that of an answer
    return request.u32();
  }
  return std::nullopt;
}

}  // namespace

void EarlyResets::on_sent(BytesView packet) {
  for_each_chunk(packet, [&](ChunkType type, BytesView contents, BytesView) {
    const auto number = ByteReader(contents).u32();
    if (type == ChunkType::acknowledgement && number) received_ = number;
  });
}

BytesView EarlyResets::admit(BytesView packet) {
  bool is_early = false;
  for_each_chunk(packet, [&](ChunkType type, BytesView contents, BytesView) {
    if (type == ChunkType::greeting || type == ChunkType::greeting_answer) {
      ByteReader greeting(contents);
      greeting.take(12);
      // Nothing has come yet, so the number before the first counts as received: a first number of
      // 100 gives 99. A repeated greeting must not set this back.
      if (const auto first = greeting.u32(); first && !received_) received_ = *first - 1;
    }
    const auto last = type == ChunkType::stream_change ? data_before(contents) : std::nullopt;
    if (!last || !received_ || !is_after(*last, *received_)) return;
    is_early = true;
    held_until_ = *last;
  });
  if (!is_early) return packet;

  const BytesView header = packet.first(packet_header_size);
  held_.assign(header.begin(), header.end());
  // Both parts begin with the same header, so that each is a packet by itself.
  admitted_ = held_;
  for_each_chunk(packet, [&](ChunkType type, BytesView, BytesView chunk) {
    append(type == ChunkType::stream_change ? held_ : admitted_, chunk);
  });
  return admitted_;
}

std::optional<Bytes> EarlyResets::take() {
  // A packet is held only if received_ was known, so it has a value whenever held_ is not empty.
  if (held_.empty() || is_after(held_until_, *received_)) return std::nullopt;
  return std::exchange(held_, {});
}

}  // namespace zelto::rtc
