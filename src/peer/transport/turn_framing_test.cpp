/*
 * Checks the framing of TURN messages in both directions: which datagrams are accepted and how
 * they are padded, which are refused, and whether a stream cut at arbitrary places yields the same
 * datagrams again. The messages are synthetic, with a real header and mostly zeros behind it. One
 * helper builds them and another feeds a stream to a reader in pieces, as a connection would.
 */
#include "peer/transport/turn_framing.hpp"

#include <gtest/gtest.h>

namespace zelto::peer {
namespace {

/// The first bytes of a message, then zeros up to `size`.
Bytes message(std::uint16_t type, std::uint16_t length, std::size_t size, std::uint32_t cookie = 0x2112a442) {
  Bytes bytes;
  ByteWriter(bytes).u16(type).u16(length).u32(cookie);
  // Also shortens: with a size of 4 the cookie is cut off again, which leaves an empty channel
  // message.
  bytes.resize(size);
  return bytes;
}

/// What the reader makes of bytes that come `step` at a time.
std::vector<Bytes> read_frames(BytesView stream, std::size_t step, bool& is_malformed) {
  TurnFrameReader reader;
  std::vector<Bytes> datagrams;
  while (!stream.empty()) {
    const auto space = reader.space();
    // The piece is also bounded by the reader's free space, so a large `step` still cannot overrun
    // the buffer.
    const BytesView piece = stream.first(std::min({step, stream.size(), space.size()}));
    stream = stream.subspan(piece.size());
    std::ranges::copy(piece, space.begin());
    reader.add(piece.size());
    while (const auto datagram = reader.take()) datagrams.emplace_back(datagram->begin(), datagram->end());
  }
  is_malformed = reader.is_malformed();
  return datagrams;
}

// The largest case has 65,527 bytes of data: with the header 65,531, padded 65,532, the last
// multiple of four that fits into 65,535.
TEST(TurnFraming, datagrams_are_padded_to_whole_words) {
  const struct {
    const char* name;
    Bytes datagram;
    std::size_t frame_size;
  } cases[] = {
      {"binding request", message(0x0001, 80, 100), 100},
      {"channel data without its padding", message(0x4000, 5, 9), 12},
      {"channel data with its padding", message(0x4000, 5, 12), 12},
      {"empty channel data", message(0x4000, 0, 4), 4},
      {"the last channel", message(0x4fff, 8, 12), 12},
      {"the largest frame", message(0x4000, 65'527, 65'531), 65'532},
  };
  for (const auto& [name, datagram, frame_size] : cases) {
    const auto frame = frame_for_turn_stream(datagram);
    ASSERT_TRUE(frame) << name;
    EXPECT_EQ(frame->size(), frame_size) << name;
    EXPECT_TRUE(std::ranges::equal(BytesView(datagram).first(4), BytesView(*frame).first(4))) << name;
  }
  // The message is 4 + 5 = 9 bytes, so byte 8 is its last and must survive, while bytes 9 to 11
  // are padding and must come out as zeros.
  Bytes dirty = message(0x4000, 5, 12);
  dirty[8] = 7;
  dirty[9] = dirty[10] = dirty[11] = 0xff;
  EXPECT_EQ(BytesView(*frame_for_turn_stream(dirty))[8], 7);
  EXPECT_EQ(BytesView(*frame_for_turn_stream(dirty))[11], 0);
}

// Some bytes are refused as a datagram but are no error in a stream. Three bytes, or 9 of a
// 12-byte frame, may just be incomplete; and where the header says 8 bytes, the ninth may begin
// the next message.
TEST(TurnFraming, other_datagrams_and_frames_are_refused) {
  const struct {
    const char* name;
    Bytes bytes;
    bool is_refused_on_arrival = true;
  } cases[] = {
      {"three bytes", {0x40, 0, 0}, false},
      {"no channel", message(0x5000, 8, 12)},
      {"request of an odd length", message(0x0001, 6, 26)},
      {"request without the cookie", message(0x0001, 0, 20, 0x2112a443)},
      {"too large a frame", message(0x4000, 65'532, 65'536)},
      {"too large a request", message(0x0001, 65'516, 65'536)},
      {"longer than it says", message(0x4000, 4, 9), false},
      {"shorter than it says", message(0x4000, 8, 9), false},
  };
  for (const auto& [name, bytes, is_refused_on_arrival] : cases) {
    EXPECT_FALSE(frame_for_turn_stream(bytes)) << name;
    bool is_malformed = false;
    // Twenty bytes are enough, since the reader judges size and cookie from the header without
    // waiting for the body.
    read_frames(BytesView(bytes).first(std::min<std::size_t>(bytes.size(), 20)), 100, is_malformed);
    EXPECT_EQ(is_malformed, is_refused_on_arrival) << name;
  }
}

TEST(TurnFraming, frames_come_out_whole_however_the_stream_is_cut) {
  // The frames add up to 32 + 12 + 4 + 65,532 + 1,204 = 66,784 bytes, more than the reader's
  // buffer holds. So even the largest step needs several fills, and the big frame has to be
  // completed after its beginning was moved to the front.
  const std::vector<Bytes> datagrams{message(0x0101, 12, 32), message(0x4001, 5, 9), message(0x4000, 0, 4),
                                     message(0x4001, 65'527, 65'531), message(0x4002, 1200, 1204)};
  Bytes stream;
  for (const Bytes& datagram : datagrams) append(stream, frame_for_turn_stream(datagram).value());
  for (const std::size_t step : {1, 7, 1000, 100'000}) {
    // Starts as true, so the check below also shows that the helper has set it.
    bool is_malformed = true;
    EXPECT_EQ(read_frames(stream, step, is_malformed), datagrams) << step;
    EXPECT_FALSE(is_malformed);
  }
}

}  // namespace
}  // namespace zelto::peer
