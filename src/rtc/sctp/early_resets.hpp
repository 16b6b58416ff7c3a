#pragma once

#include <cstdint>
#include <optional>

#include "base/bytes.hpp"

namespace zelto::rtc {

/// Holds back the peer's request to end streams until everything that it sent before has come. The library takes an
/// early request, too, but then withholds all later messages, and looks again only when still more data comes.
class EarlyResets {
public:
  /// A packet of ours: it tells the peer how far everything has come.
  void on_sent(BytesView packet);

  /// What the library may have of a packet now. It holds until the next call.
  BytesView admit(BytesView packet);

  /// The packet with a request whose time has come.
  std::optional<Bytes> take();

private:
  std::optional<std::uint32_t> received_;  // the last of the peer's numbers without a gap before it
  Bytes admitted_;
  Bytes held_;  // a packet of its own; empty: none
  std::uint32_t held_until_ = 0;
};

}  // namespace zelto::rtc
