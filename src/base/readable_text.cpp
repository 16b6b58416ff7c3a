#include "base/readable_text.hpp"

#include "base/text.hpp"

namespace zelto {

std::string readable_text(std::string_view text, std::size_t most_characters) {
  std::string readable;
  for (std::size_t count = 0; !text.empty() && count < most_characters;) {
    const char32_t character = take_character(text);
    if (is_control(character)) continue;
    append_character(readable, character);
    ++count;
  }
  return readable;
}

}  // namespace zelto
