#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "base/clock.hpp"
#include "base/crypto.hpp"
#include "wire/file_record.hpp"

namespace zelto::features {

inline constexpr const char* invalid_file_transfer = "invalid, expired or inconsistent file transfer";

/// Follows the bytes of one file, which come in order. Both sides keep one, and a copy remembers how things stood at
/// its position.
class TransferState {
public:
  static constexpr Duration lifetime = std::chrono::hours(8);
  static constexpr Duration longest_pause = std::chrono::seconds(30);

  TransferState(std::uint64_t size, Instant now) : size_(size), created_at_(now), last_activity_(now) {}

  /// Takes the next bytes. False for others, and when it is too late for them: then nothing changes.
  [[nodiscard]] bool accept_chunk(std::uint64_t position, BytesView chunk, Instant now) {
    const bool is_next = position == accepted_ && !chunk.empty() && chunk.size() <= wire::largest_file_chunk &&
                         chunk.size() <= size_ - accepted_;
    if (!is_next || has_expired(now) || now - last_activity_ >= longest_pause) return false;
    content_.add(chunk);
    accepted_ += chunk.size();
    last_activity_ = now;
    return true;
  }

  /// Lets the transfer go on after a pause. False when its time is over.
  [[nodiscard]] bool touch(Instant now) {
    if (has_expired(now)) return false;
    last_activity_ = now;
    return true;
  }

  bool has_expired(Instant now) const { return now - created_at_ >= lifetime; }

  bool is_complete(const Digest& expected, Instant now) const {
    return !has_expired(now) && now - last_activity_ < longest_pause && accepted_ == size_ && digest() == expected;
  }

  std::uint64_t size() const { return size_; }
  std::uint64_t accepted() const { return accepted_; }
  /// Of the bytes until now.
  Digest digest() const { return content_.digest(); }

private:
  Sha256 content_;
  std::uint64_t size_;
  std::uint64_t accepted_ = 0;
  Instant created_at_;
  Instant last_activity_;
};

}  // namespace zelto::features
