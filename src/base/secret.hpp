#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.hpp"

namespace zelto {

/// Overwrites memory in a way that the compiler may not leave out.
void wipe(void* data, std::size_t size);

inline void wipe(std::span<std::uint8_t> bytes) {
  wipe(bytes.data(), bytes.size());
}

/// Wipes the whole capacity of a plain text or buffer and empties it.
template <class Container>
void wipe_container(Container& container) {
  container.resize(container.capacity());
  wipe(container.data(), container.size() * sizeof(typename Container::value_type));
  container.clear();
}

/// Wipes every block before it goes back: on release, on growth and after a move.
template <class T>
struct WipingAllocator {
  using value_type = T;
  WipingAllocator() = default;
  template <class U>
  WipingAllocator(const WipingAllocator<U>&) {}
  T* allocate(std::size_t count) { return std::allocator<T>().allocate(count); }
  void deallocate(T* block, std::size_t count) {
    wipe(block, count * sizeof(T));
    std::allocator<T>().deallocate(block, count);
  }
  template <class U>
  bool operator==(const WipingAllocator<U>&) const {
    return true;
  }
};

/// Bytes that leave nothing behind: keys, seeds, sealed or unsealed contents.
using SecretBytes = std::vector<std::uint8_t, WipingAllocator<std::uint8_t>>;

/// A text that leaves nothing behind. Unlike `std::string` it keeps no short text inside the object.
/// It can be read like any text, but never turns into a `std::string` by itself.
class SecretText {
public:
  SecretText() = default;
  explicit SecretText(std::string_view text) : characters_(text.begin(), text.end()) {}

  std::string_view view() const { return {characters_.data(), characters_.size()}; }
  operator std::string_view() const { return view(); }
  BytesView bytes() const { return as_bytes(view()); }

  std::size_t size() const { return characters_.size(); }
  bool empty() const { return characters_.empty(); }
  void reserve(std::size_t size) { characters_.reserve(size); }

  /// Wipes and empties the text, keeping its memory.
  void clear() {
    wipe(characters_.data(), characters_.size());
    characters_.clear();
  }
  void push_back(char character) { characters_.push_back(character); }
  SecretText& operator+=(std::string_view more) {
    characters_.insert(characters_.end(), more.begin(), more.end());
    return *this;
  }

  friend bool operator==(const SecretText& a, const SecretText& b) { return a.view() == b.view(); }
  friend bool operator==(const SecretText& a, std::string_view b) { return a.view() == b; }
  friend auto operator<=>(const SecretText& a, const SecretText& b) { return a.view() <=> b.view(); }

private:
  std::vector<char, WipingAllocator<char>> characters_;
};

/// A secret of fixed size that lives inside its owner, such as a seed or a derived key.
template <std::size_t N>
class SecretArray {
public:
  SecretArray() : bytes_{} {}
  explicit SecretArray(const std::array<std::uint8_t, N>& bytes) : bytes_(bytes) {}
  SecretArray(const SecretArray&) = default;
  SecretArray& operator=(const SecretArray&) = default;
  ~SecretArray() { wipe(bytes_.data(), N); }

  std::uint8_t* data() { return bytes_.data(); }
  const std::uint8_t* data() const { return bytes_.data(); }
  static constexpr std::size_t size() { return N; }
  auto begin() const { return bytes_.begin(); }
  auto end() const { return bytes_.end(); }
  operator BytesView() const { return bytes_; }

private:
  std::array<std::uint8_t, N> bytes_;
};

/// Compares two secrets in a time that tells nothing about where they differ.
bool equal_secrets(BytesView a, BytesView b);

}  // namespace zelto
