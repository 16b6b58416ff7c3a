#pragma once

#include <cstddef>
#include <cstdint>

#include "base/bytes.hpp"
#include "base/secret.hpp"

namespace zelto::rtc {

/// Puts H.264 pictures together again from the payloads of their packets, in the order of sending: each NAL unit behind
/// 00 00 00 01. Whether packets are missing is for the caller to see.
class H264Depacketizer {
public:
  static constexpr std::size_t max_size = 8'388'608;

  /// False when the payload is malformed, of an unknown kind, or more than a picture may hold.
  bool push(BytesView payload);

  /// The units that are whole. Of a fragmented unit nothing shows before its end.
  BytesView finished() const { return BytesView(bytes_).first(finished_); }

  /// Hands over the whole units and starts anew.
  SecretBytes take();
  void clear();

private:
  bool add_unit(BytesView unit);
  bool add_aggregate(BytesView payload);
  bool add_fragment(BytesView payload);
  bool has_room(std::size_t size) const { return size <= max_size - bytes_.size(); }

  SecretBytes bytes_;  // the whole units, then the one whose fragments are arriving
  std::size_t finished_ = 0;
};

}  // namespace zelto::rtc
