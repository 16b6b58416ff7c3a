#pragma once

#include <cstddef>
#include <optional>
#include <vector>

#include "base/bytes.hpp"

namespace zelto::rtc {

/// Packets waiting to be taken by the next layer, in memory that is used again and again. What `take` gives holds until
/// the next `push`.
class PacketQueue {
public:
  void push(BytesView packet) {
    if (empty()) clear();
    append(bytes_, packet);
    ends_.push_back(bytes_.size());
  }

  std::optional<BytesView> take() {
    if (empty()) return std::nullopt;
    const std::size_t begin = taken_ == 0 ? 0 : ends_[taken_ - 1];
    return BytesView(bytes_).subspan(begin, ends_[taken_++] - begin);
  }

  bool empty() const { return taken_ == ends_.size(); }

  void clear() {
    bytes_.clear();
    ends_.clear();
    taken_ = 0;
  }

private:
  Bytes bytes_;
  std::vector<std::size_t> ends_;
  std::size_t taken_ = 0;
};

}  // namespace zelto::rtc
