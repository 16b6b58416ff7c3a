/*
 * Maps C++ types to JSON and back: `read` takes one value from a Reader, `write` gives one to a
 * Writer. Codecs of containers call the codecs of their elements, so nested types are put together
 * at compile time, and a value that does not fit ends the whole read with an Error. A Reader goes
 * from front to back, so its calls must come in the order of the text. The forms at the end have
 * the same two functions but are chosen for a single field, not by its type.
 */
#pragma once

#include <array>
#include <cmath>
#include <concepts>
#include <cstdint>
#include <limits>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "base/encoding.hpp"
#include "base/json_reader.hpp"
#include "base/json_value.hpp"
#include "base/json_writer.hpp"
#include "base/secret.hpp"
#include "base/uuid.hpp"

namespace zelto::json {

/// How a type stands in JSON. Specialise it with the same two functions for a type that no table can describe.
template <class T>
struct Codec;

template <>
struct Codec<bool> {
  static bool read(Reader& reader) { return reader.boolean(); }
  static void write(Writer& writer, bool value) { writer.boolean(value); }
};

// Takes only numbers that are written as whole and fit: for std::uint8_t 255 passes, 256 and -1
// are out of range, and 1.0 is refused because the Reader gives it as a double. bool is integral
// too, but the full specialisation above wins for it.
template <std::integral T>
struct Codec<T> {
  static T read(Reader& reader) {
    return std::visit(
        [](auto number) -> T {
          if constexpr (std::same_as<decltype(number), double>) {
            throw Error("invalid type, expected a whole number");
          } else {
            // Compares by value across signs; a plain comparison could turn -1 into a large
            // unsigned number.
            if (!std::in_range<T>(number)) throw Error("whole number out of range");
            return static_cast<T>(number);
          }
        },
        reader.number());
  }
  static void write(Writer& writer, T value) { writer.number(value); }
};

template <std::floating_point T>
struct Codec<T> {
  static T read(Reader& reader) {
    const double value = std::visit([](auto number) { return static_cast<double>(number); }, reader.number());
    // Checked before narrowing, because converting a double beyond the range of T is undefined.
    // For float, 1e39 is refused, while 1e-50 merely becomes 0.
    if (std::abs(value) > static_cast<double>(std::numeric_limits<T>::max())) throw Error("number out of range");
    return static_cast<T>(value);
  }
  static void write(Writer& writer, T value) { writer.number(value); }
};

template <class T>
  requires std::same_as<T, std::string> || std::same_as<T, SecretText>
struct Codec<T> {
  // The view may lie in the Reader's buffer for escapes, which the next escaped text overwrites,
  // so T is made from it at once.
  static T read(Reader& reader) { return T(reader.text()); }
  static void write(Writer& writer, const T& text) { writer.text(text); }
};

template <>
struct Codec<Uuid> {
  static Uuid read(Reader& reader) {
    const auto id = Uuid::parse(reader.text());
    if (!id) throw Error("invalid UUID");
    return *id;
  }
  static void write(Writer& writer, const Uuid& id) { writer.text(id.text()); }
};

template <>
struct Codec<Value> {
  static Value read(Reader& reader) { return read_value(reader); }
  static void write(Writer& writer, const Value& value) { write_value(writer, value); }
};

template <class T>
struct Codec<std::optional<T>> {
  static std::optional<T> read(Reader& reader) {
    // Takes the word only if it is there; otherwise the value is left whole for the inner codec.
    // An optional Value therefore reads null as nothing, not as a null value.
    if (reader.take_null()) return std::nullopt;
    return Codec<T>::read(reader);
  }
  static void write(Writer& writer, const std::optional<T>& value) {
    if (value) {
      Codec<T>::write(writer, *value);
    } else {
      writer.null();
    }
  }
};

// `next_element` deals with commas and takes the closing bracket when it returns false, so
// afterwards the Reader stands behind the array.
template <class List>
List read_list(Reader& reader) {
  List list;
  reader.enter_array();
  while (reader.next_element()) list.push_back(Codec<typename List::value_type>::read(reader));
  return list;
}

template <class List>
void write_list(Writer& writer, const List& list) {
  writer.begin_array();
  for (const auto& element : list) Codec<typename List::value_type>::write(writer, element);
  writer.end_array();
}

/// Byte strings included: they travel as arrays of numbers.
template <class T, class Allocator>
struct Codec<std::vector<T, Allocator>> {
  static std::vector<T, Allocator> read(Reader& reader) { return read_list<std::vector<T, Allocator>>(reader); }
  static void write(Writer& writer, const std::vector<T, Allocator>& list) { write_list(writer, list); }
};

/// Exactly that many elements.
template <class T, std::size_t N>
struct Codec<std::array<T, N>> {
  static std::array<T, N> read(Reader& reader) {
    std::array<T, N> array{};
    reader.enter_array();
    for (T& element : array) {
      if (!reader.next_element()) throw Error("too few elements");
      element = Codec<T>::read(reader);
    }
    // Needed for a correct array too: this call takes the closing bracket.
    if (reader.next_element()) throw Error("too many elements");
    return array;
  }
  static void write(Writer& writer, const std::array<T, N>& array) { write_list(writer, array); }
};

/// An array of two.
template <class First, class Second>
struct Codec<std::pair<First, Second>> {
  static std::pair<First, Second> read(Reader& reader) {
    const auto element = [&]<class T>(std::type_identity<T>) {
      if (!reader.next_element()) throw Error("too few elements");
      return Codec<T>::read(reader);
    };
    reader.enter_array();
    // Two statements fix the order of reading; as arguments of one function call, the second could
    // be read first.
    First first = element(std::type_identity<First>{});
    Second second = element(std::type_identity<Second>{});
    if (reader.next_element()) throw Error("too many elements");
    return {std::move(first), std::move(second)};
  }
  static void write(Writer& writer, const std::pair<First, Second>& pair) {
    writer.begin_array();
    Codec<First>::write(writer, pair.first);
    Codec<Second>::write(writer, pair.second);
    writer.end_array();
  }
};

/// An object of free keys; of a repeated one the last counts.
template <class Key, class T, class Order>
struct Codec<std::map<Key, T, Order>> {
  static std::map<Key, T, Order> read(Reader& reader) {
    std::map<Key, T, Order> map;
    reader.enter_object();
    while (const auto key = reader.next_key()) {
      // The key must be owned before the value is read, since an escaped text in the value may
      // overwrite what the view points to. As arguments of one call, the order of the two would be
      // open.
      Key owned(*key);
      map.insert_or_assign(std::move(owned), Codec<T>::read(reader));
    }
    return map;
  }
  // Keys come out in the order of the map, not in that of the text they were read from.
  static void write(Writer& writer, const std::map<Key, T, Order>& map) {
    writer.begin_object();
    for (const auto& [key, value] : map) {
      writer.key(key);
      Codec<T>::write(writer, value);
    }
    writer.end_object();
  }
};

/// A value that was checked but not decoded. It stands in the text that was read, which must outlive it.
struct Held {
  BytesView json;

  // Starts a new Reader each time, so the same value can be read repeatedly and as different
  // types. There is no `finish`, because `hold` cut out exactly one value.
  template <class T>
  T read() const {
    Reader reader(json);
    return Codec<T>::read(reader);
  }
};

template <>
struct Codec<Held> {
  static Held read(Reader& reader) { return {reader.hold()}; }
  static void write(Writer& writer, const Held& held) { writer.held(held.json); }
};

/// A UUID that travels as an array of its sixteen bytes: `field("device", &Login::device, as<UuidBytes>)`.
struct UuidBytes {
  static Uuid read(Reader& reader) { return {Codec<std::array<std::uint8_t, 16>>::read(reader)}; }
  static void write(Writer& writer, const Uuid& id) { write_list(writer, id.bytes); }
};

/// Bytes of fixed number that travel as a text of hexadecimal digits.
template <std::size_t N>
struct HexDigits {
  // Needs exactly 2 * N digits and takes either case; writing gives small letters.
  static std::array<std::uint8_t, N> read(Reader& reader) {
    const auto bytes = decode_hex_pairs<N>(reader.text());
    if (!bytes) throw Error("invalid hexadecimal text");
    return *bytes;
  }
  static void write(Writer& writer, const std::array<std::uint8_t, N>& bytes) { writer.text(to_hex(bytes)); }
};

}  // namespace zelto::json
