/*
 * Reads JSON in one pass without building a tree: callers ask for the next value by type, or enter
 * a container and ask for its items one by one. `next` shows the coming character without taking
 * it, `kind` judges the value by it, and the scan functions check the grammar and cut out the
 * piece to convert. `hold` checks a value as a real read would, `skip` checks its grammar only.
 * Failures throw an Error and do not set the position back.
 */
#include "base/json_reader.hpp"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <string>

#include "base/text.hpp"

namespace zelto::json {
namespace {

// Bounds the stack, since `check` calls itself for each level: a bracket inside 127 open ones is
// refused.
constexpr unsigned max_depth = 127;

constexpr bool is_white(char c) {
  return c == ' ' || c == '\t' || c == '\n' || c == '\r';
}

constexpr char closing_of(char bracket) {
  return bracket == '{' ? '}' : ']';
}

// Gives -1 for anything else, by which `scan_text` recognises a bad escape.
int hex_digit(char c) {
  if (is_ascii_digit(c)) return c - '0';
  c = to_ascii_lower(c);
  return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}

/// The unit of a \u escape whose four digits were checked before.
char32_t take_unit(std::string_view& raw) {
  char32_t unit = 0;
  for (const char c : raw.substr(0, 4)) unit = unit * 16 + static_cast<char32_t>(hex_digit(c));
  raw.remove_prefix(4);
  return unit;
}

char32_t take_escaped_character(std::string_view& raw) {
  const char32_t unit = take_unit(raw);
  if (unit < 0xd800 || unit >= 0xe000) return unit;
  if (unit >= 0xdc00 || !raw.starts_with("\\u")) throw Error("half of a surrogate pair in a text");
  raw.remove_prefix(2);
  const char32_t low = take_unit(raw);
  if (low < 0xdc00 || low >= 0xe000) throw Error("half of a surrogate pair in a text");
  return 0x10000 + ((unit - 0xd800) << 10) + (low - 0xdc00);
}

/// Resolves the escapes of a text whose grammar was checked before.
void unescape(std::string_view raw, SecretText& out) {
  out.clear();
  out.reserve(raw.size());
  while (!raw.empty()) {
    const std::string_view plain = raw.substr(0, raw.find('\\'));
    out += plain;
    raw.remove_prefix(plain.size());
    if (raw.empty()) return;
    // There is a character behind the backslash, since `scan_text` accepts no text that ends
    // within an escape.
    const char escape = raw[1];
    raw.remove_prefix(2);
    switch (escape) {
      case 'b':
        out.push_back('\b');
        break;
      case 'f':
        out.push_back('\f');
        break;
      case 'n':
        out.push_back('\n');
        break;
      case 'r':
        out.push_back('\r');
        break;
      case 't':
        out.push_back('\t');
        break;
      case 'u':
        append_character(out, take_escaped_character(raw));
        break;
      default:
        // Quotation mark, backslash and slash stand for themselves; other letters were refused by
        // the scan.
        out.push_back(escape);
    }
  }
}

/// The power of ten of a number's first digit, or so. Tells one too large for a double from one too small.
long long magnitude(std::string_view number) {
  const std::string_view digits = number.substr(0, number.find_first_of("eE"));
  const std::size_t first = digits.find_first_of("123456789");
  if (first == digits.npos) return 0;
  // Empty if there is no exponent: the minimum keeps the start inside the text, where `substr`
  // would otherwise throw, and `power` stays 0.
  std::string_view exponent = number.substr(std::min(digits.size() + 1, number.size()));
  // `from_chars` accepts a minus but no plus.
  if (exponent.starts_with('+')) exponent.remove_prefix(1);
  int power = 0;  // no text is long enough to make up for a larger one
  if (std::from_chars(exponent.data(), exponent.data() + exponent.size(), power).ec == std::errc::result_out_of_range) {
    return exponent.front() == '-' ? -1 : 1;
  }
  const std::size_t point = std::min(digits.find('.'), digits.size());
  // For 1e400 this is 400 + 1 - 0 = 401, too large; for 1e-400 it is -400 + 1 - 0 = -399, too
  // small. Counting from the first digit that is not zero keeps a long row of zeros behind the
  // point from misleading it.
  return power + static_cast<long long>(point) - static_cast<long long>(first);
}

double to_double(std::string_view number) {
  double value = 0;
  const auto result = std::from_chars(number.data(), number.data() + number.size(), value);
  // `from_chars` reports too large and too small alike and leaves `value` unchanged. Too small
  // becomes a zero that keeps its sign.
  if (result.ec == std::errc::result_out_of_range) {
    if (magnitude(number) > 0) throw Error("number out of range");
    return number.front() == '-' ? -0.0 : 0.0;
  }
  if (!std::isfinite(value)) throw Error("number out of range");
  return value;
}

}  // namespace

// Skips white space and returns the character without taking it, so it can be called repeatedly.
// Callers rely on `position_` standing on that character afterwards.
char Reader::next() {
  while (position_ < text_.size() && is_white(text_[position_])) ++position_;
  if (position_ == text_.size()) throw Error("unexpected end of text");
  return text_[position_];
}

void Reader::expect(char character, const char* failure) {
  if (next() != character) throw Error(failure);
  ++position_;
}

// Looks at the first character only; whether the rest fits shows when the value is taken.
Kind Reader::kind() {
  switch (const char c = next()) {
    case 'n':
      return Kind::null;
    case 't':
    case 'f':
      return Kind::boolean;
    case '"':
      return Kind::text;
    case '[':
      return Kind::array;
    case '{':
      return Kind::object;
    default:
      if (c == '-' || is_ascii_digit(c)) return Kind::number;
      throw Error("expected a value");
  }
}

// Does not look behind the word: of `nullx` the x remains, and the search for a comma, a closing
// bracket or the end refuses it.
void Reader::take_word(std::string_view word) {
  if (!text_.substr(position_).starts_with(word)) throw Error("misspelt word");
  position_ += word.size();
}

bool Reader::take_null() {
  if (kind() != Kind::null) return false;
  take_word("null");
  return true;
}

bool Reader::boolean() {
  if (kind() != Kind::boolean) throw Error("invalid type, expected a boolean");
  const bool value = text_[position_] == 't';
  take_word(value ? "true" : "false");
  return value;
}

// Checks the grammar of JSON itself, because `from_chars` would also take `01` or `1.`. A point or
// an exponent makes a number not whole, even in 1.0 or 1e2.
std::string_view Reader::scan_number(bool& whole) {
  const std::size_t start = position_;
  const auto at = [&](char c) { return position_ < text_.size() && text_[position_] == c; };
  const auto digits = [&] {
    const std::size_t first = position_;
    while (position_ < text_.size() && is_ascii_digit(text_[position_])) ++position_;
    if (position_ == first) throw Error("invalid number");
  };
  whole = true;
  if (at('-')) ++position_;
  const bool leading_zero = at('0');
  const std::size_t first_digit = position_;
  digits();
  // `0`, `-0` and `0.5` pass, `01` does not: behind a leading zero no second digit may follow.
  if (leading_zero && position_ != first_digit + 1) throw Error("invalid number");
  if (at('.')) {
    whole = false;
    ++position_;
    digits();
  }
  if (at('e') || at('E')) {
    whole = false;
    ++position_;
    if (at('+') || at('-')) ++position_;
    digits();
  }
  return text_.substr(start, position_ - start);
}

Number Reader::number() {
  if (kind() != Kind::number) throw Error("invalid type, expected a number");
  bool whole = false;
  const std::string_view number = scan_number(whole);
  const auto parse = [&](auto value) -> std::optional<Number> {
    const auto result = std::from_chars(number.data(), number.data() + number.size(), value);
    if (result.ec != std::errc{}) return std::nullopt;
    return value;
  };
  // Whole numbers stay exact, up to 18446744073709551615. One more no longer fits, so it goes on
  // to a double and is rounded. So does -0, because an integer would lose its sign.
  if (whole && number != "-0") {
    const auto value = number.front() == '-' ? parse(std::int64_t{}) : parse(std::uint64_t{});
    if (value) return *value;
  }
  return to_double(number);
}

/// Takes a text with its quotation marks and checks everything that can be checked without resolving escapes.
std::string_view Reader::scan_text(bool& escaped) {
  const std::size_t start = ++position_;
  escaped = false;
  for (; position_ < text_.size(); ++position_) {
    const char c = text_[position_];
    // The length is taken from the old position; the increment then steps over the closing mark.
    if (c == '"') return text_.substr(start, position_++ - start);
    if (static_cast<unsigned char>(c) < 0x20) throw Error("control character in a text");
    if (c != '\\') continue;
    escaped = true;
    // Steps onto the escaped character, so that an escaped quotation mark does not end the text.
    if (++position_ == text_.size()) break;
    if (text_[position_] == 'u') {
      for (int i = 0; i < 4; ++i) {
        if (++position_ == text_.size()) throw Error("unexpected end of text");
        if (hex_digit(text_[position_]) < 0) throw Error("invalid escape");
      }
    } else if (std::string_view("\"\\/bfnrt").find(text_[position_]) == std::string_view::npos) {
      throw Error("invalid escape");
    }
  }
  throw Error("unexpected end of text");
}

std::string_view Reader::text() {
  if (kind() != Kind::text) throw Error("invalid type, expected a text");
  bool escaped = false;
  std::string_view text = scan_text(escaped);
  // Without escapes the result is a view into the input. With them it is a view into `unescaped_`,
  // good only until the next text with escapes is read.
  if (escaped) {
    unescape(text, unescaped_);
    text = unescaped_;
  }
  if (!is_valid_utf8(text)) throw Error("invalid UTF-8 in a text");
  return text;
}

void Reader::enter(char bracket, const char* failure) {
  if (next() != bracket) {
    // Called for its error alone: a character that begins no value is reported as that, a value of
    // another type with `failure`.
    kind();
    throw Error(failure);
  }
  if (depth_ == max_depth) throw Error("nested too deeply");
  ++position_;
  ++depth_;
  at_first_item_ = true;
}

bool Reader::next_item(char closing, const char* failure) {
  if (next() == closing) {
    ++position_;
    --depth_;
    // One flag serves all levels. When an inner container closes, the outer one has had an item,
    // so a comma must come next: in `[[],1]` the inner end clears the flag that entering had set,
    // and the comma before 1 is demanded.
    at_first_item_ = false;
    return false;
  }
  if (!at_first_item_) {
    expect(',', failure);
    if (next() == closing) throw Error("trailing comma");
  }
  at_first_item_ = false;
  return true;
}

void Reader::enter_array() {
  enter('[', "invalid type, expected an array");
}

bool Reader::next_element() {
  return next_item(']', "expected a comma or the end of the array");
}

void Reader::enter_object() {
  enter('{', "invalid type, expected an object");
}

// The key may lie in `unescaped_`, so a caller that needs it after reading the value must copy it
// first.
std::optional<std::string_view> Reader::next_key() {
  if (!next_item('}', "expected a comma or the end of the object")) return std::nullopt;
  if (next() != '"') throw Error("a key must be a text");
  const std::string_view key = text();
  expect(':', "expected a colon");
  return key;
}

// Uses the functions of a real read and drops their results, so ranges, UTF-8, surrogate pairs and
// depth are checked as well.
void Reader::check() {
  switch (kind()) {
    case Kind::null:
      take_null();
      break;
    case Kind::boolean:
      boolean();
      break;
    case Kind::number:
      number();
      break;
    case Kind::text:
      text();
      break;
    case Kind::array:
      enter_array();
      while (next_element()) check();
      break;
    case Kind::object:
      enter_object();
      while (next_key()) check();
      break;
  }
}

BytesView Reader::hold() {
  // Moves past white space first, so that the piece begins with the value itself.
  next();
  const std::size_t start = position_;
  check();
  return as_bytes(text_.substr(start, position_ - start));
}

void Reader::skip_scalar() {
  bool ignored = false;
  switch (kind()) {
    case Kind::text:
      scan_text(ignored);
      break;
    case Kind::number:
      scan_number(ignored);
      break;
    case Kind::boolean:
      boolean();
      break;
    // Only null is left here, as `skip` and `skip_key` come with neither bracket.
    default:
      take_word("null");
  }
}

void Reader::skip_key() {
  if (next() != '"') throw Error("a key must be a text");
  skip_scalar();
  expect(':', "expected a colon");
}

/// Open brackets wait in a list of their own, so that no depth can exhaust the stack.
void Reader::skip() {
  std::string open;
  for (;;) {
    const char first = next();
    if (first == '[' || first == '{') {
      ++position_;
      open.push_back(first);
      // An empty container falls through to the loop below, which closes it. Otherwise the next
      // round begins with its first value.
      if (next() != closing_of(first)) {
        if (first == '{') skip_key();
        continue;
      }
    } else {
      skip_scalar();
    }
    // One value can end several containers: behind the 1 of `[[1]]` two are closed. A bracket of
    // the wrong kind stops the loop and fails as a missing comma.
    while (!open.empty() && next() == closing_of(open.back())) {
      ++position_;
      open.pop_back();
    }
    if (open.empty()) return;
    expect(',', "expected a comma or the end of the value");
    if (open.back() == '{') skip_key();
  }
}

// Skips white space itself, because `next` throws at the end of the text, which is just what
// should be found here.
void Reader::finish() {
  while (position_ < text_.size() && is_white(text_[position_])) ++position_;
  if (position_ != text_.size()) throw Error("trailing characters");
}

}  // namespace zelto::json
