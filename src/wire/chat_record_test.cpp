/*
 * Feeds whole records to `read_chat_message` and compares the text or the error's message, which
 * covers `validate_chat_text` as well.
 */
#include "wire/chat_record.hpp"

#include <gtest/gtest.h>

#include <string>

#include "base/error.hpp"

namespace zelto::wire {
namespace {

TEST(ChatRecord, holds_plain_text_only) {
  constexpr const char* not_plain = "Enter a plain-text message of up to 2,048 bytes";
  const std::string longest(2048, 'x');
  // Spaces around a text are kept, but a text of nothing else is refused, even with a wide Unicode
  // space. Of the control characters tab and line feed pass; carriage return, delete and the
  // two-byte U+0085 do not.
  const std::pair<std::string, std::string> cases[] = {
      {"ZCH1:text:hello", "hello"},
      {"ZCH1:text: a\tb\n\xf0\x9f\x91\x8d ", " a\tb\n\xf0\x9f\x91\x8d "},
      {"ZCH1:text:" + longest, longest},
      {"ZCH1:text:" + longest + "x", not_plain},
      {"ZCH1:text:", not_plain},
      {"ZCH1:text: \t\xe2\x80\x83\n", not_plain},
      {"ZCH1:text:a\r\n", not_plain},
      {"ZCH1:text:a\xc2\x85", not_plain},
      {"ZCH1:text:a\x7f", not_plain},
      {"ZCH1:text:\xff", "Invalid chat message"},
      {"ZCH1:ready", "Invalid chat message"},
      {"", "Invalid chat message"},
  };
  for (const auto& [record, expected] : cases) {
    std::string text;
    try {
      text = read_chat_message(record);
    } catch (const EngineError& error) {
      text = error.what();
    }
    EXPECT_EQ(text, expected) << record;
  }
}

}  // namespace
}  // namespace zelto::wire
