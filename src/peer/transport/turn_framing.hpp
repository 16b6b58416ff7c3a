#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "base/bytes.hpp"

namespace zelto::peer {

inline constexpr std::string_view turn_framing_error_text = "Malformed or oversized TURN stream packet";

/// A datagram for a TURN server as it travels on a connection: padded to whole words, since only the messages' own
/// lengths part them there. Nothing when it is no TURN message.
std::optional<Bytes> frame_for_turn_stream(BytesView datagram);

/// Cuts what a TURN server sends on a connection into datagrams again. After a malformed frame nothing more can be
/// read.
class TurnFrameReader {
public:
  TurnFrameReader();

  /// Where the next bytes of the connection belong; `add` tells how many came.
  std::span<std::uint8_t> space();
  void add(std::size_t count) { end_ += count; }

  /// The next datagram, without padding; nothing until all of it is there. Valid until `space`.
  std::optional<BytesView> take();
  bool is_malformed() const { return is_malformed_; }

private:
  Bytes buffer_;
  std::size_t begin_ = 0;
  std::size_t end_ = 0;
  bool is_malformed_ = false;
};

}  // namespace zelto::peer
