#pragma once

#include <array>
#include <cstddef>
#include <string_view>
#include <utility>

#include "base/json_record.hpp"

namespace zelto::json {

template <class Enum, std::size_t N>
struct Words {
  std::array<std::pair<std::string_view, Enum>, N> list;
  bool also_as_objects = false;
};

/// The word for each value of an enumeration.
template <class Enum, std::size_t N>
constexpr Words<Enum, N> words(const std::pair<std::string_view, Enum> (&list)[N]) {
  return {std::to_array(list)};
}

/// Also reads the word as the only key of an object that holds null or an empty object.
template <class Enum, std::size_t N>
constexpr Words<Enum, N> words_or_objects(const std::pair<std::string_view, Enum> (&list)[N]) {
  return {std::to_array(list), true};
}

template <class Enum>
concept HasWords = requires { json_words(Tag<Enum>{}); };

template <HasWords Enum>
constexpr std::string_view word_of(Enum value) {
  for (const auto& [word, each] : json_words(Tag<Enum>{}).list) {
    if (each == value) return word;
  }
  return {};
}

template <HasWords Enum>
struct Codec<Enum> {
  static Enum read(Reader& reader) {
    constexpr auto table = json_words(Tag<Enum>{});
    if (!table.also_as_objects || reader.kind() != Kind::object) return find(reader.text());
    reader.enter_object();
    const auto key = reader.next_key();
    if (!key) throw Error("expected one member");
    const Enum value = find(*key);
    if (!reader.take_null()) {
      reader.enter_object();
      if (reader.next_key()) throw Error("expected an empty object");
    }
    if (reader.next_key()) throw Error("expected one member");
    return value;
  }
  static void write(Writer& writer, Enum value) { writer.text(word_of(value)); }

private:
  static Enum find(std::string_view text) {
    for (const auto& [word, value] : json_words(Tag<Enum>{}).list) {
      if (word == text) return value;
    }
    throw Error("unknown word");
  }
};

}  // namespace zelto::json
