#include <algorithm>

#include "peer/transport/turn_framing.hpp"

using namespace zelto;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  BytesView rest(data, size);
  peer::TurnFrameReader reader;
  while (!rest.empty() && !reader.is_malformed()) {
    // Pieces of different sizes, as connections deliver them.
    const auto space = reader.space();
    const BytesView piece = rest.first(std::min({rest.size(), space.size(), std::size_t{1} + rest[0]}));
    rest = rest.subspan(piece.size());
    std::ranges::copy(piece, space.begin());
    reader.add(piece.size());
    while (const auto datagram = reader.take()) {
      // Whatever a server may send could have been sent to it, and reads back as the same.
      const auto frame = peer::frame_for_turn_stream(*datagram);
      if (!frame) __builtin_trap();
      peer::TurnFrameReader again;
      std::ranges::copy(*frame, again.space().begin());
      again.add(frame->size());
      const auto same = again.take();
      if (!same || !std::ranges::equal(*same, *datagram)) __builtin_trap();
    }
  }
  peer::frame_for_turn_stream({data, size});
  return 0;
}
