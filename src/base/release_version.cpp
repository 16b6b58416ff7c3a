#include "base/release_version.hpp"

#include <charconv>

#include "base/product.hpp"

namespace zelto {

std::optional<std::vector<std::uint64_t>> parse_release_version(std::string_view text) {
  constexpr std::size_t most_numbers = 4;
  text = text.substr(0, text.find_first_of("-+"));
  const char* position = text.data();
  const char* const end = position + text.size();
  std::vector<std::uint64_t> numbers;
  while (numbers.size() < most_numbers) {
    const auto [stop, failure] = std::from_chars(position, end, numbers.emplace_back());
    if (failure != std::errc()) return std::nullopt;
    if (stop == end) return numbers;
    if (*stop != '.') return std::nullopt;
    position = stop + 1;
  }
  return std::nullopt;
}

bool is_newer_version(std::string_view text) {
  const auto version = parse_release_version(text);
  return version && *version > *parse_release_version(product::version);
}

}  // namespace zelto
