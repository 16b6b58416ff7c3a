#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.hpp"

namespace zelto {

/// Sixteen bytes that name an account, a device or a session. Ordered as its bytes are.
struct Uuid {
  std::array<std::uint8_t, 16> bytes{};

  static Uuid random();

  /// Accepts 32 digits, the hyphenated form, that form in braces, and that form after "urn:uuid:", in any case.
  static std::optional<Uuid> parse(std::string_view text);

  /// Lower-case and hyphenated.
  std::string text() const;

  bool is_nil() const { return *this == Uuid{}; }
  auto operator<=>(const Uuid&) const = default;
};

}  // namespace zelto

template <>
struct std::hash<zelto::Uuid> {
  std::size_t operator()(const zelto::Uuid& id) const {
    std::size_t value;
    std::memcpy(&value, id.bytes.data(), sizeof(value));
    return value;
  }
};
