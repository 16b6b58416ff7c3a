#pragma once

#include <charconv>
#include <concepts>
#include <string_view>

#include "base/bytes.hpp"
#include "base/secret.hpp"

namespace zelto::json {

enum class Layout { compact, pretty };

/// Appends one JSON value to a text, setting commas and line breaks itself.
class Writer {
public:
  explicit Writer(SecretText& out, Layout layout = Layout::compact) : out_(out), layout_(layout) {}

  void null() { word("null"); }
  void boolean(bool value) { word(value ? "true" : "false"); }
  void text(std::string_view text);

  template <std::integral T>
  void number(T value) {
    char digits[24];
    word({digits, std::to_chars(digits, digits + sizeof(digits), value).ptr});
  }
  /// In the shortest form that reads back as the same number, always marked as floating. Null when not finite.
  void number(double value);
  void number(float value);

  void begin_array() { begin('['); }
  void end_array() { end(']'); }
  void begin_object() { begin('{'); }
  void key(std::string_view key);
  void end_object() { end('}'); }

  /// A value that is JSON already.
  void held(BytesView json) { word(as_text(json)); }

private:
  void begin_item();
  void begin(char bracket);
  void end(char bracket);
  void word(std::string_view word);
  void quote(std::string_view text);
  void break_line();

  SecretText& out_;
  Layout layout_;
  unsigned depth_ = 0;
  bool at_first_item_ = true;
  bool after_key_ = false;
};

}  // namespace zelto::json
