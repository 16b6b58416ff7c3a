#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace zelto {

bool is_valid_utf8(std::string_view text);

/// How much of the front is valid UTF-8.
std::size_t valid_utf8_length(std::string_view text);

/// How many bytes one U+FFFD stands for, where the text is broken at its front.
std::size_t broken_utf8_length(std::string_view text);

/// Appends outside bytes to a plain or a secret text, with U+FFFD for whatever is not UTF-8.
template <class Text>
void append_repaired(Text& text, std::string_view bytes) {
  for (;;) {
    const std::size_t valid = valid_utf8_length(bytes);
    text += bytes.substr(0, valid);
    bytes.remove_prefix(valid);
    if (bytes.empty()) return;
    text += std::string_view("\xef\xbf\xbd");
    bytes.remove_prefix(broken_utf8_length(bytes));
  }
}

/// Takes one character off the front of valid UTF-8.
char32_t take_character(std::string_view& text);

/// The number of characters (code points) of valid UTF-8.
std::size_t character_count(std::string_view text);

/// Adds a character to a plain or a secret text.
template <class Text>
void append_character(Text& text, char32_t character) {
  const auto push = [&](char32_t byte) { text.push_back(static_cast<char>(byte)); };
  if (character < 0x80) return push(character);
  if (character < 0x800) {
    push(0xc0 | (character >> 6));
  } else {
    if (character < 0x10000) {
      push(0xe0 | (character >> 12));
    } else {
      push(0xf0 | (character >> 18));
      push(0x80 | ((character >> 12) & 0x3f));
    }
    push(0x80 | ((character >> 6) & 0x3f));
  }
  push(0x80 | (character & 0x3f));
}

/// The Unicode property White_Space.
bool is_white_space(char32_t character);

/// The general category Cc: 0 to 31 and 127 to 159.
constexpr bool is_control(char32_t character) {
  return character < 0x20 || (character >= 0x7f && character < 0xa0);
}

/// Without the white space at both ends.
std::string_view trim(std::string_view text);

constexpr bool is_ascii_digit(char c) {
  return c >= '0' && c <= '9';
}
constexpr char to_ascii_lower(char c) {
  return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
}
constexpr bool is_hex_digit(char c) {
  return is_ascii_digit(c) || (to_ascii_lower(c) >= 'a' && to_ascii_lower(c) <= 'f');
}

/// In small letters, for finding one text in another whatever their case.
std::string to_lower(std::string_view text);

/// The parts of a text between its commas, as they are; those after the sixteenth are dropped.
std::vector<std::string> split_comma_tokens(std::string_view text);

bool equal_ignoring_ascii_case(std::string_view a, std::string_view b);
std::string to_ascii_lower(std::string_view text);

}  // namespace zelto
