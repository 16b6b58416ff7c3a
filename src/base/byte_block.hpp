#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>

#include "base/secret.hpp"

namespace zelto {

/// Bytes of a fixed number that can be handed to somebody outside without a copy. They are wiped unless that happens.
class ByteBlock {
public:
  ByteBlock() = default;
  explicit ByteBlock(std::size_t size) : bytes_(std::make_unique_for_overwrite<std::uint8_t[]>(size)), size_(size) {}
  ByteBlock(ByteBlock&& other) noexcept : bytes_(std::move(other.bytes_)), size_(std::exchange(other.size_, 0)) {}
  ByteBlock& operator=(ByteBlock other) noexcept {
    std::swap(bytes_, other.bytes_);
    std::swap(size_, other.size_);
    return *this;
  }
  ~ByteBlock() {
    if (bytes_) wipe(bytes_.get(), size_);
  }

  std::uint8_t* data() { return bytes_.get(); }
  const std::uint8_t* data() const { return bytes_.get(); }
  std::size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }
  std::uint8_t* begin() { return data(); }
  std::uint8_t* end() { return data() + size_; }

  /// The new owner frees the memory with `delete[]`.
  std::uint8_t* release() && {
    size_ = 0;
    return bytes_.release();
  }

private:
  std::unique_ptr<std::uint8_t[]> bytes_;
  std::size_t size_ = 0;
};

}  // namespace zelto
