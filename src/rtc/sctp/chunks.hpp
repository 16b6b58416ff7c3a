#pragma once

#include <cstdint>

#include "base/bytes.hpp"

namespace zelto::rtc {

constexpr std::size_t packet_header_size = 12;

enum class ChunkType : std::uint8_t {
  data = 0,
  greeting = 1,
  greeting_answer = 2,
  acknowledgement = 3,
  stream_change = 130,
};

/// Calls `visit` with the type, the contents and the whole of each chunk of an SCTP packet.
template <class Visit>
void for_each_chunk(BytesView packet, Visit visit) {
  constexpr std::size_t header = 4;
  ByteReader reader(packet);
  reader.take(packet_header_size);
  while (reader.remaining() >= header) {
    const BytesView rest = packet.last(reader.remaining());
    const auto type = reader.u8();
    reader.u8();
    const std::size_t size = reader.u16().value();
    if (size < header) return;
    const auto contents = reader.take(size - header);
    if (!contents) return;
    reader.take((4 - size % 4) % 4);
    visit(static_cast<ChunkType>(*type), *contents, rest.first(rest.size() - reader.remaining()));
  }
}

/// The numbers of data chunks run in a circle.
inline bool is_after(std::uint32_t number, std::uint32_t other) {
  return static_cast<std::int32_t>(number - other) > 0;
}

}  // namespace zelto::rtc
