#pragma once

#include <algorithm>
#include <cstddef>
#include <deque>
#include <string>
#include <utility>

#include "async/stop_flag.hpp"
#include "session/view/file_transfer_status.hpp"

namespace zelto::features {

using session::TransferPhase;

/// One file as the application sees it, and the flag by which it is cancelled.
struct FileTransfer : session::FileTransferEntry {
  FileTransfer(const Uuid& id, std::string name, std::uint64_t size, TransferPhase phase)
      : FileTransferEntry{.id = id, .name = std::move(name), .size = size, .phase = phase} {}

  void end(TransferPhase outcome, std::string text) {
    phase = outcome;
    message = std::move(text);
  }

  async::StopFlag cancel;
};

/// Remembers the last sixteen of something.
template <class T>
class Recent {
public:
  void add(T item) {
    if (items_.size() == most) items_.pop_front();
    items_.push_back(std::move(item));
  }
  template <class Wanted, class Projection>
  const T* find(const Wanted& wanted, Projection projection) const {
    const auto found = std::ranges::find(items_, wanted, projection);
    return found == items_.end() ? nullptr : &*found;
  }

private:
  static constexpr std::size_t most = 16;
  std::deque<T> items_;
};

}  // namespace zelto::features
