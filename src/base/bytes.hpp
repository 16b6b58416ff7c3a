#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

namespace zelto {

using Bytes = std::vector<std::uint8_t>;
using BytesView = std::span<const std::uint8_t>;

inline BytesView as_bytes(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

inline std::string_view as_text(BytesView bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

inline void append(Bytes& bytes, BytesView more) {
  bytes.insert(bytes.end(), more.begin(), more.end());
}

/// Reads outside bytes from front to back. A read beyond the end gives nothing and moves nothing.
class ByteReader {
public:
  explicit ByteReader(BytesView bytes) : rest_(bytes) {}

  BytesView rest() const { return rest_; }
  std::size_t remaining() const { return rest_.size(); }
  bool at_end() const { return rest_.empty(); }

  std::optional<BytesView> take(std::size_t count) {
    if (count > rest_.size()) return std::nullopt;
    const BytesView taken = rest_.first(count);
    rest_ = rest_.subspan(count);
    return taken;
  }

  std::optional<std::uint8_t> u8() { return big<std::uint8_t>(); }
  std::optional<std::uint16_t> u16() { return big<std::uint16_t>(); }
  std::optional<std::uint32_t> u32() { return big<std::uint32_t>(); }
  std::optional<std::uint64_t> u64() { return big<std::uint64_t>(); }
  std::optional<std::uint16_t> u16_little() { return little<std::uint16_t>(); }
  std::optional<std::uint32_t> u32_little() { return little<std::uint32_t>(); }
  std::optional<std::uint64_t> u64_little() { return little<std::uint64_t>(); }

  template <std::size_t N>
  std::optional<std::array<std::uint8_t, N>> array() {
    const auto taken = take(N);
    if (!taken) return std::nullopt;
    std::array<std::uint8_t, N> copy;
    std::memcpy(copy.data(), taken->data(), N);
    return copy;
  }

private:
  template <class T>
  std::optional<T> big() {
    const auto taken = take(sizeof(T));
    if (!taken) return std::nullopt;
    std::uint64_t value = 0;
    for (const std::uint8_t byte : *taken) value = (value << 8) | byte;
    return static_cast<T>(value);
  }

  template <class T>
  std::optional<T> little() {
    const auto taken = take(sizeof(T));
    if (!taken) return std::nullopt;
    std::uint64_t value = 0;
    for (std::size_t i = sizeof(T); i-- > 0;) value = (value << 8) | (*taken)[i];
    return static_cast<T>(value);
  }

  BytesView rest_;
};

/// Appends numbers and bytes to any vector of bytes, wiping ones included. Big-endian unless named otherwise.
template <class Buffer>
class ByteWriter {
public:
  explicit ByteWriter(Buffer& out) : out_(out) {}

  ByteWriter& u8(std::uint8_t value) { return big(value); }
  ByteWriter& u16(std::uint16_t value) { return big(value); }
  ByteWriter& u32(std::uint32_t value) { return big(value); }
  ByteWriter& u64(std::uint64_t value) { return big(value); }
  ByteWriter& u16_little(std::uint16_t value) { return little(value); }
  ByteWriter& u32_little(std::uint32_t value) { return little(value); }
  ByteWriter& u64_little(std::uint64_t value) { return little(value); }
  ByteWriter& bytes(BytesView bytes) {
    out_.insert(out_.end(), bytes.begin(), bytes.end());
    return *this;
  }
  ByteWriter& text(std::string_view text) { return bytes(as_bytes(text)); }

private:
  template <class T>
  ByteWriter& big(T value) {
    for (std::size_t i = sizeof(T); i-- > 0;) out_.push_back(static_cast<std::uint8_t>(value >> (8 * i)));
    return *this;
  }

  template <class T>
  ByteWriter& little(T value) {
    for (std::size_t i = 0; i < sizeof(T); ++i) out_.push_back(static_cast<std::uint8_t>(value >> (8 * i)));
    return *this;
  }

  Buffer& out_;
};

}  // namespace zelto
