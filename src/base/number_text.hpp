#pragma once

#include <charconv>
#include <concepts>
#include <optional>
#include <string_view>

namespace zelto {

/// An unsigned number in decimal digits, with at most one plus sign before them.
template <std::unsigned_integral Number>
std::optional<Number> read_number(std::string_view text) {
  if (text.starts_with('+')) text.remove_prefix(1);
  Number number = 0;
  const char* const end = text.data() + text.size();
  const auto [rest, error] = std::from_chars(text.data(), end, number);
  return error == std::errc() && rest == end ? std::optional(number) : std::nullopt;
}

}  // namespace zelto
