#pragma once

#include <array>
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>

#include "base/json_codec.hpp"

namespace zelto::json {

/// Names a type to `json_record`, `json_tagged` and `json_words`, which stand beside the type they describe.
template <class T>
struct Tag {};

// What a field can be told after its member.

struct Defaulted {};
/// May be absent, also from the end of the array form. It then keeps the value it has in a new record.
inline constexpr Defaulted defaulted;

struct OmittedWhenNone {};
/// Not written at all, instead of null, while the optional holds nothing.
inline constexpr OmittedWhenNone omitted_when_none;

template <class Form>
struct As {};
/// Read and written by `Form`, which has the two functions of a `Codec`, instead of the way usual for the type.
template <class Form>
inline constexpr As<Form> as;

namespace detail {

template <class T>
inline constexpr bool is_optional = false;
template <class T>
inline constexpr bool is_optional<std::optional<T>> = true;

template <class T, class... Options>
struct FormOf {
  using type = Codec<T>;
};
template <class T, class Form, class... Options>
struct FormOf<T, As<Form>, Options...> {
  using type = Form;
};
template <class T, class Option, class... Options>
struct FormOf<T, Option, Options...> : FormOf<T, Options...> {};

template <class Owner, class T, class... Options>
struct Field {
  static constexpr bool is_defaulted = (std::same_as<Options, Defaulted> || ...);
  static constexpr bool is_required = !is_defaulted && !is_optional<T>;
  static constexpr bool is_omitted_when_none = (std::same_as<Options, OmittedWhenNone> || ...);

  void read(Reader& reader, Owner& owner) const {
    if constexpr (is_optional<T>) {
      using Form = typename FormOf<typename T::value_type, Options...>::type;
      if (reader.take_null()) {
        (owner.*member).reset();
      } else {
        owner.*member = Form::read(reader);
      }
    } else {
      owner.*member = FormOf<T, Options...>::type::read(reader);
    }
  }

  void write(Writer& writer, const Owner& owner) const {
    const T& value = owner.*member;
    if constexpr (is_optional<T>) {
      if (is_omitted_when_none && !value) return;
      writer.key(key);
      if (!value) return writer.null();
      FormOf<typename T::value_type, Options...>::type::write(writer, *value);
    } else {
      writer.key(key);
      FormOf<T, Options...>::type::write(writer, value);
    }
  }

  std::string_view key;
  T Owner::* member;
};

template <class... Fields>
struct Record {
  bool refuses_unknown_keys;
  std::tuple<Fields...> fields;
};

inline Error key_error(const char* failure, std::string_view key) {
  return Error(std::string(failure).append(" `").append(key).append("`"));
}

}  // namespace detail

/// One member of a record. An optional one may be absent or null; any other is required, unless `defaulted`.
template <class Owner, class T, class... Options>
constexpr detail::Field<Owner, T, Options...> field(std::string_view key, T Owner::* member, Options...) {
  return {key, member};
}

/// The fields in the order in which they are written. Unknown keys are skipped.
template <class... Fields>
constexpr detail::Record<Fields...> record(Fields... fields) {
  return {false, {fields...}};
}

/// The same, refusing unknown keys.
template <class... Fields>
constexpr detail::Record<Fields...> strict_record(Fields... fields) {
  return {true, {fields...}};
}

template <class T>
concept HasRecord = requires { json_record(Tag<T>{}); };

namespace detail {

template <class T>
constexpr auto find_record() {
  if constexpr (HasRecord<T>) {
    return json_record(Tag<T>{});
  } else {
    static_assert(std::is_empty_v<T>, "this type needs a json_record");
    return record();
  }
}

template <class T>
inline constexpr auto record_of = find_record<T>();

template <class T>
void read_elements(Reader& reader, T& value) {
  bool more = true;
  const auto read = [&](const auto& field) {
    if (more) more = reader.next_element();
    if (more) {
      field.read(reader, value);
    } else if (!field.is_defaulted) {
      throw Error("too few elements");
    }
  };
  std::apply([&](const auto&... field) { (read(field), ...); }, record_of<T>.fields);
  if (more && reader.next_element()) throw Error("too many elements");
}

/// `tag` is a key that belongs to somebody else.
template <class T>
void read_members(Reader& reader, T& value, std::optional<std::string_view> tag = std::nullopt) {
  constexpr std::size_t count = std::tuple_size_v<decltype(record_of<T>.fields)>;
  std::array<bool, count + 1> seen{};
  const auto read = [&](std::string_view key) {
    std::size_t index = 0;
    const auto matches = [&](const auto& field) {
      if (field.key != key) {
        ++index;
        return false;
      }
      if (seen[index]) throw key_error("duplicate field", field.key);
      seen[index] = true;
      field.read(reader, value);
      return true;
    };
    return std::apply([&](const auto&... field) { return (matches(field) || ...); }, record_of<T>.fields);
  };
  while (const auto key = reader.next_key()) {
    if (key != tag && read(*key)) continue;
    if (key != tag && record_of<T>.refuses_unknown_keys) throw Error("unknown field");
    reader.skip();
  }
  std::size_t index = 0;
  const auto require = [&](const auto& field) {
    if (!seen[index++] && field.is_required) throw key_error("missing field", field.key);
  };
  std::apply([&](const auto&... field) { (require(field), ...); }, record_of<T>.fields);
}

template <class T>
void write_members(Writer& writer, const T& value) {
  std::apply([&](const auto&... field) { (field.write(writer, value), ...); }, record_of<T>.fields);
}

}  // namespace detail

template <HasRecord T>
struct Codec<T> {
  static T read(Reader& reader) {
    T value{};
    if (reader.kind() == Kind::array) {
      reader.enter_array();
      detail::read_elements(reader, value);
    } else {
      reader.enter_object();
      detail::read_members(reader, value);
    }
    return value;
  }
  static void write(Writer& writer, const T& value) {
    writer.begin_object();
    detail::write_members(writer, value);
    writer.end_object();
  }
};

}  // namespace zelto::json
