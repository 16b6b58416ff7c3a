#include "base/json_writer.hpp"

#include <fmt/format.h>

#include <cmath>

namespace zelto::json {
namespace {

template <class T>
void write_floating(Writer& writer, T value) {
  if (!std::isfinite(value)) return writer.null();
  char digits[40];
  char* end = fmt::format_to(digits, "{}", value);
  if (std::string_view(digits, end).find_first_of(".e") == std::string_view::npos) {
    *end++ = '.';
    *end++ = '0';
  }
  writer.held(as_bytes({digits, end}));
}

}  // namespace

void Writer::break_line() {
  if (layout_ == Layout::compact) return;
  out_.push_back('\n');
  for (unsigned i = 0; i < depth_; ++i) out_ += "  ";
}

void Writer::begin_item() {
  if (after_key_) {
    after_key_ = false;
    return;
  }
  if (!at_first_item_) out_.push_back(',');
  if (depth_ > 0) break_line();
  at_first_item_ = false;
}

void Writer::begin(char bracket) {
  begin_item();
  out_.push_back(bracket);
  ++depth_;
  at_first_item_ = true;
}

void Writer::end(char bracket) {
  --depth_;
  if (!at_first_item_) break_line();
  out_.push_back(bracket);
  at_first_item_ = false;
}

void Writer::word(std::string_view word) {
  begin_item();
  out_ += word;
}

void Writer::text(std::string_view text) {
  begin_item();
  quote(text);
}

void Writer::key(std::string_view key) {
  begin_item();
  quote(key);
  out_ += layout_ == Layout::compact ? ":" : ": ";
  after_key_ = true;
}

void Writer::quote(std::string_view text) {
  constexpr std::string_view short_escapes = "\"\"\\\\\bb\ff\nn\rr\tt";
  constexpr std::string_view hex = "0123456789abcdef";
  out_.push_back('"');
  std::size_t plain = 0;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const char c = text[i];
    if (static_cast<unsigned char>(c) >= 0x20 && c != '"' && c != '\\') continue;
    out_ += text.substr(plain, i - plain);
    plain = i + 1;
    out_.push_back('\\');
    std::size_t escape = 0;
    while (escape < short_escapes.size() && short_escapes[escape] != c) escape += 2;
    if (escape < short_escapes.size()) {
      out_.push_back(short_escapes[escape + 1]);
    } else {
      out_ += "u00";
      out_.push_back(hex[static_cast<std::size_t>(c >> 4)]);
      out_.push_back(hex[static_cast<std::size_t>(c & 15)]);
    }
  }
  out_ += text.substr(plain);
  out_.push_back('"');
}

void Writer::number(double value) {
  write_floating(*this, value);
}

void Writer::number(float value) {
  write_floating(*this, value);
}

}  // namespace zelto::json
