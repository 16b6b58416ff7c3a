#include "base/text.hpp"

#include <algorithm>
#include <cstdint>
#include <locale>
#include <stdexcept>

namespace zelto {
namespace {

struct Sequence {
  std::size_t length;
  bool valid;
};

/// The character at the front, or the bytes that stand in the place of one.
Sequence first_sequence(std::string_view text) {
  const auto byte = [&](std::size_t i) { return static_cast<std::uint8_t>(text[i]); };
  const std::uint8_t first = byte(0);
  if (first < 0x80) return {1, true};
  if (first < 0xc2 || first >= 0xf5) return {1, false};
  const std::size_t length = first < 0xe0 ? 2 : first < 0xf0 ? 3 : 4;
  // The second byte excludes what is written longer than needed, halves of UTF-16 pairs and numbers beyond Unicode.
  std::uint8_t lowest = first == 0xe0 ? 0xa0 : first == 0xf0 ? 0x90 : 0x80;
  std::uint8_t highest = first == 0xed ? 0x9f : first == 0xf4 ? 0x8f : 0xbf;
  for (std::size_t i = 1; i < length; ++i) {
    if (i == text.size() || byte(i) < lowest || byte(i) > highest) return {i, false};
    lowest = 0x80;
    highest = 0xbf;
  }
  return {length, true};
}

/// A system may lack it; then only ASCII letters have two cases.
const std::locale& locale_of_everybody() {
  static const std::locale* const everybodys = [] {
    try {
      return static_cast<const std::locale*>(new std::locale("C.UTF-8"));  // stays when the process ends
    } catch (const std::runtime_error&) {
      return &std::locale::classic();
    }
  }();
  return *everybodys;
}

}  // namespace

std::size_t valid_utf8_length(std::string_view text) {
  std::size_t length = 0;
  while (length < text.size()) {
    const Sequence next = first_sequence(text.substr(length));
    if (!next.valid) break;
    length += next.length;
  }
  return length;
}

bool is_valid_utf8(std::string_view text) {
  return valid_utf8_length(text) == text.size();
}

std::size_t broken_utf8_length(std::string_view text) {
  return first_sequence(text).length;
}

char32_t take_character(std::string_view& text) {
  const auto first = static_cast<std::uint8_t>(text.front());
  const std::size_t length = first < 0x80 ? 1 : first < 0xe0 ? 2 : first < 0xf0 ? 3 : 4;
  char32_t character = length == 1 ? first : first & (0x7f >> length);
  for (std::size_t i = 1; i < length && i < text.size(); ++i) {
    character = (character << 6) | (static_cast<std::uint8_t>(text[i]) & 0x3f);
  }
  text.remove_prefix(std::min(length, text.size()));
  return character;
}

std::size_t character_count(std::string_view text) {
  return static_cast<std::size_t>(
      std::count_if(text.begin(), text.end(), [](char c) { return (static_cast<std::uint8_t>(c) & 0xc0) != 0x80; }));
}

bool is_white_space(char32_t c) {
  return (c >= 0x09 && c <= 0x0d) || c == 0x20 || c == 0x85 || c == 0xa0 || c == 0x1680 ||
         (c >= 0x2000 && c <= 0x200a) || c == 0x2028 || c == 0x2029 || c == 0x202f || c == 0x205f || c == 0x3000;
}

std::string_view trim(std::string_view text) {
  while (!text.empty()) {
    std::string_view rest = text;
    if (!is_white_space(take_character(rest))) break;
    text = rest;
  }
  while (!text.empty()) {
    std::size_t start = text.size() - 1;
    while (start > 0 && (static_cast<std::uint8_t>(text[start]) & 0xc0) == 0x80) --start;
    std::string_view last = text.substr(start);
    if (!is_white_space(take_character(last))) break;
    text = text.substr(0, start);
  }
  return text;
}

std::string to_lower(std::string_view text) {
  const auto& letters = std::use_facet<std::ctype<wchar_t>>(locale_of_everybody());
  constexpr char32_t sigma = U'σ';
  constexpr char32_t sigma_at_the_end = U'ς';
  std::string lower;
  while (!text.empty()) {
    const auto letter = static_cast<char32_t>(letters.tolower(static_cast<wchar_t>(take_character(text))));
    append_character(lower, letter == sigma_at_the_end ? sigma : letter);
  }
  return lower;
}

std::vector<std::string> split_comma_tokens(std::string_view text) {
  constexpr std::size_t most_tokens = 16;
  std::vector<std::string> tokens;
  while (tokens.size() < most_tokens) {
    const std::size_t comma = text.find(',');
    tokens.emplace_back(text.substr(0, comma));
    if (comma == std::string_view::npos) break;
    text.remove_prefix(comma + 1);
  }
  return tokens;
}

bool equal_ignoring_ascii_case(std::string_view a, std::string_view b) {
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [](char x, char y) { return to_ascii_lower(x) == to_ascii_lower(y); });
}

std::string to_ascii_lower(std::string_view text) {
  std::string lower(text);
  for (char& c : lower) c = to_ascii_lower(c);
  return lower;
}

}  // namespace zelto
