#pragma once

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <map>
#include <optional>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "base/json_reader.hpp"
#include "base/json_writer.hpp"
#include "base/secret.hpp"
#include "base/uuid.hpp"

namespace zelto::json {

/// Any JSON value, as a tree that wipes its texts. Members stand in the order of their keys' bytes.
class Value {
public:
  struct KeyOrder {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const { return a < b; }
  };
  using Array = std::vector<Value>;
  using Object = std::map<SecretText, Value, KeyOrder>;

  Value() = default;
  Value(std::nullptr_t) {}
  Value(std::same_as<bool> auto value) : content_(value) {}
  template <std::integral T>
    requires(!std::same_as<T, bool>)
  Value(T value) {
    if (std::cmp_less(value, 0)) {
      content_ = static_cast<std::int64_t>(value);
    } else {
      content_ = static_cast<std::uint64_t>(value);
    }
  }
  Value(double value) : content_(value) {}
  Value(SecretText text) : content_(std::move(text)) {}
  Value(std::string_view text) : content_(SecretText(text)) {}
  Value(const std::string& text) : Value(std::string_view(text)) {}
  Value(const char* text) : Value(std::string_view(text)) {}
  Value(const Uuid& id) : Value(id.text()) {}
  Value(Array elements) : content_(std::move(elements)) {}
  Value(Object members) : content_(std::move(members)) {}
  template <class T>
    requires std::constructible_from<Value, const T&>
  Value(const std::optional<T>& value) : Value(value ? Value(*value) : Value()) {}

  bool is_null() const { return std::holds_alternative<std::monostate>(content_); }
  const bool* boolean() const { return std::get_if<bool>(&content_); }
  std::optional<Number> number() const;
  std::optional<std::string_view> text() const;
  const Array* array() const { return std::get_if<Array>(&content_); }
  const Object* object() const { return std::get_if<Object>(&content_); }
  Array* array() { return std::get_if<Array>(&content_); }
  Object* object() { return std::get_if<Object>(&content_); }

  /// The member of that key; nothing when there is none or this is no object.
  const Value* find(std::string_view key) const;

  /// The same, with null for a missing member.
  const Value& operator[](std::string_view key) const;

  bool operator==(const Value&) const = default;

private:
  std::variant<std::monostate, bool, std::uint64_t, std::int64_t, double, SecretText, Array, Object> content_;
};

/// `object({{"status", 404}, {"hint", code}})`
Value object(std::initializer_list<std::pair<std::string_view, Value>> members);

Value read_value(Reader& reader);
void write_value(Writer& writer, const Value& value);

}  // namespace zelto::json
