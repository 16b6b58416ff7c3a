/*
 * Converts between single TURN datagrams and a byte stream in which they follow each other. Both
 * directions rely on one size calculation, made from the first four bytes, that gives the
 * message's own length and its padded length. The reader keeps unread bytes between two offsets of
 * a fixed buffer: the caller fills `space`, reports with `add`, then calls `take` until it yields
 * nothing.
 */
#include "peer/transport/turn_framing.hpp"

#include <algorithm>
#include <cstring>

namespace zelto::peer {
namespace {

constexpr std::size_t header_size = 4;
constexpr std::size_t stun_header_size = 20;
constexpr std::size_t largest_frame = 65'535;

struct Sizes {
  std::size_t message;
  std::size_t frame;  // with padding
};

bool is_stun(BytesView header) {
  return header[0] < 0x40;
}

/// Of the message that begins with these four bytes.
std::optional<Sizes> measure(BytesView header) {
  const std::size_t length = header[2] * 256u + header[3];
  Sizes sizes{};
  if (is_stun(header)) {
    // STUN attributes are padded to four bytes, so any other length means the stream is out of
    // step.
    if (length % 4 != 0) return std::nullopt;
    sizes.message = sizes.frame = stun_header_size + length;
  } else if (header[0] < 0x50) {
    sizes.message = header_size + length;
    // Rounds up to a multiple of four: 5 bytes of channel data make a message of 9 and a frame of
    // 12.
    sizes.frame = (sizes.message + 3) / 4 * 4;
  } else {
    return std::nullopt;
  }
  return sizes.frame <= largest_frame ? std::optional(sizes) : std::nullopt;
}

bool has_magic_cookie(BytesView message) {
  constexpr std::uint8_t cookie[] = {0x21, 0x12, 0xa4, 0x42};
  return std::ranges::equal(message.subspan(4, 4), cookie);
}

}  // namespace

std::optional<Bytes> frame_for_turn_stream(BytesView datagram) {
  if (datagram.size() < header_size) return std::nullopt;
  const auto sizes = measure(datagram);
  // Channel data may come with or without its padding; any size between or beyond is refused.
  if (!sizes || (datagram.size() != sizes->message && datagram.size() != sizes->frame)) return std::nullopt;
  if (is_stun(datagram) && !has_magic_cookie(datagram)) return std::nullopt;
  Bytes frame(sizes->frame);
  // Copies the message alone, so padding bytes in the datagram are not passed on.
  std::memcpy(frame.data(), datagram.data(), sizes->message);
  return frame;
}

// Large enough for any frame, and for many of the usual ones at once.
TurnFrameReader::TurnFrameReader() : buffer_(largest_frame) {}

std::span<std::uint8_t> TurnFrameReader::space() {
  // Moves the unread rest to the front, which overwrites what earlier views from `take` point at.
  std::memmove(buffer_.data(), buffer_.data() + begin_, end_ - begin_);
  end_ -= begin_;
  begin_ = 0;
  return std::span(buffer_).subspan(end_);
}

std::optional<BytesView> TurnFrameReader::take() {
  const BytesView there = BytesView(buffer_).subspan(begin_, end_ - begin_);
  if (is_malformed_ || there.size() < header_size) return std::nullopt;
  const auto sizes = measure(there);
  // The cookie lies in bytes 4 to 7, so with fewer than eight there its check waits for a later
  // call.
  if (!sizes || (is_stun(there) && there.size() >= 8 && !has_magic_cookie(there))) {
    is_malformed_ = true;
    return std::nullopt;
  }
  if (there.size() < sizes->frame) return std::nullopt;
  begin_ += sizes->frame;
  return there.first(sizes->message);
}

}  // namespace zelto::peer
