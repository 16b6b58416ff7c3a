#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "async/notifier.hpp"
#include "base/bytes.hpp"

namespace zelto::session {

/// One picture of the host as it came.
struct ReceivedUnit {
  BytesView annexb;
  std::uint64_t ticks = 0;  // since the first one of this connection, 90,000 in a second
};

/// Shows the pictures of a viewer's connection to others than the application, such as a recording. Belongs to the
/// connection's thread.
class ReceivedVideo {
public:
  /// Sees each unit until the connection ends. It must not wait, and what it throws ends the connection.
  using Witness = std::function<void(const ReceivedUnit&)>;
  void add_witness(Witness witness) { witnesses_.push_back(std::move(witness)); }

  /// Whether there was one yet, be it before anybody looked.
  bool has_begun() const { return has_begun_; }

  /// Asks the host for a picture with which a new film can begin. Usable from every thread, and as often as one likes.
  void request_key_frame() { key_frame_wanted_.notify(); }

  // For who receives the video:
  void show(const ReceivedUnit& unit) {
    has_begun_ = true;
    for (const Witness& witness : witnesses_) witness(unit);
  }
  async::Notifier& key_frame_wanted() { return key_frame_wanted_; }

private:
  std::vector<Witness> witnesses_;
  bool has_begun_ = false;
  async::Notifier key_frame_wanted_;
};

}  // namespace zelto::session
