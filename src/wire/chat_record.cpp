/*
 * Checks chat texts and takes them out of received records.
 */
#include "wire/chat_record.hpp"

#include "base/error.hpp"
#include "base/text.hpp"

namespace zelto::wire {

void validate_chat_text(std::string_view text) {
  // The limit counts bytes, so 1,024 letters of two bytes each fill it.
  bool is_plain = text.size() <= longest_chat_text && !trim(text).empty();
  for (std::string_view rest = text; is_plain && !rest.empty();) {
    // Takes one whole character off `rest`, which ends the loop.
    const char32_t character = take_character(rest);
    is_plain = !is_control(character) || character == '\t' || character == '\n';
  }
  require(is_plain, "Enter a plain-text message of up to 2,048 bytes");
}

std::string_view read_chat_message(std::string_view record) {
  // UTF-8 is checked here because `validate_chat_text` relies on it.
  require(record.starts_with(chat_text_prefix) && is_valid_utf8(record), "Invalid chat message");
  record.remove_prefix(chat_text_prefix.size());
  validate_chat_text(record);
  return record;
}

}  // namespace zelto::wire
