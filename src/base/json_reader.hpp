#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <stdexcept>
#include <string_view>
#include <variant>

#include "base/bytes.hpp"
#include "base/secret.hpp"

namespace zelto::json {

/// A text that is not the JSON that was asked for. It names declared keys at most, never what was found:
/// that could be a secret.
class Error : public std::runtime_error {
public:
  using std::runtime_error::runtime_error;
};

enum class Kind { null, boolean, number, text, array, object };

/// A whole number keeps its 64 bits, negative ones signed; everything else is floating, "-0" and "1.0" included.
using Number = std::variant<std::uint64_t, std::int64_t, double>;

/// Pulls one value after another out of a JSON text, which must stay where it is. Nothing is copied but texts with
/// escapes, into memory that wipes itself. Whatever is asked for and not there throws `Error`.
///
///     reader.enter_object();
///     while (const auto key = reader.next_key()) { ... read or skip one value ... }
class Reader {
public:
  explicit Reader(BytesView text) : text_(as_text(text)) {}

  /// What comes next, after white space.
  Kind kind();

  /// Takes a null and answers true, or answers false and takes nothing.
  bool take_null();
  bool boolean();
  Number number();

  /// Valid until the next text or key is read.
  std::string_view text();

  void enter_array();
  /// True before each element; false at the end, which it takes.
  bool next_element();

  void enter_object();
  /// Each key with its colon, valid until the next text or key is read; nothing at the end, which it takes.
  std::optional<std::string_view> next_key();

  /// Checks the next value in full and gives the bytes it stands in, for decoding them later.
  BytesView hold();

  /// Passes over a value that nobody wants: grammar only, at any depth.
  void skip();

  /// Only white space may be left.
  void finish();

  BytesView rest() const { return as_bytes(text_.substr(position_)); }

private:
  char next();
  void expect(char character, const char* failure);
  void take_word(std::string_view word);
  void enter(char bracket, const char* failure);
  bool next_item(char closing, const char* failure);
  void check();
  std::string_view scan_text(bool& escaped);
  std::string_view scan_number(bool& whole);
  void skip_key();
  void skip_scalar();

  std::string_view text_;
  std::size_t position_ = 0;
  unsigned depth_ = 0;
  bool at_first_item_ = false;
  SecretText unescaped_;
};

}  // namespace zelto::json
