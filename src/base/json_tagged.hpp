/*
 * Codes a variant as a JSON object in which one member names the alternative held. A `json_tagged`
 * function beside the variant's types gives the tag key and the tags, and the `Codec` keeps them
 * as its table. Reading turns the tag into a position in that table, builds the alternative found
 * there and has the record functions fill it. Writing emits the tag first, then the members of the
 * alternative's record.
 */
#pragma once

#include <cstddef>
#include <optional>
#include <string_view>
#include <tuple>
#include <utility>
#include <variant>

#include "base/json_record.hpp"

namespace zelto::json {
namespace detail {

template <class T>
struct Alternative {
  using type = T;
  std::string_view tag;
};

template <class... Ts>
struct Tagged {
  std::string_view key;
  std::tuple<Alternative<Ts>...> alternatives;
};

}  // namespace detail

/// A type with a `json_record`, or an empty one.
template <class T>
constexpr detail::Alternative<T> alternative(std::string_view tag) {
  return {tag};
}

/// A variant whose alternatives are objects told apart by the member `key`, wherever it stands in them.
template <class... Ts>
constexpr detail::Tagged<Ts...> tagged(std::string_view key, detail::Alternative<Ts>... alternatives) {
  return {key, {alternatives...}};
}

template <class T>
concept HasTagged = requires { json_tagged(Tag<T>{}); };

template <HasTagged Variant>
struct Codec<Variant> {
  static constexpr auto table = json_tagged(Tag<Variant>{});

  static Variant read(Reader& reader) {
    if (reader.kind() == Kind::array) {
      reader.enter_array();
      if (!reader.next_element()) throw detail::key_error("missing field", table.key);
      // The tag was the first element, so the fields go on from the second.
      return read_alternative(read_tag(reader), [&](auto& value) { detail::read_elements(reader, value); });
    }
    // The tag may come last, so the object is checked first and decoded in a second pass.
    Reader again(reader.rest());
    std::optional<std::size_t> index;
    reader.enter_object();
    while (const auto key = reader.next_key()) {
      if (*key != table.key) {
        // Nothing is decoded yet, but even a value that no alternative wants is checked in full.
        reader.hold();
        continue;
      }
      if (index) throw detail::key_error("duplicate field", table.key);
      index = read_tag(reader);
    }
    if (!index) throw detail::key_error("missing field", table.key);
    // `reader` already stands behind the object, `again` still before it. The tag key is passed
    // along so that a strict record does not refuse it.
    return read_alternative(*index, [&](auto& value) {
      again.enter_object();
      detail::read_members(again, value, table.key);
    });
  }

  static void write(Writer& writer, const Variant& variant) {
    writer.begin_object();
    writer.key(table.key);
    std::visit(
        [&]<class T>(const T& value) {
          // Looked up by type, so a type may stand in the table only once.
          writer.text(std::get<detail::Alternative<T>>(table.alternatives).tag);
          detail::write_members(writer, value);
        },
        variant);
    writer.end_object();
  }

private:
  static std::size_t read_tag(Reader& reader) {
    const std::string_view tag = reader.text();
    std::size_t index = 0;
    // Each miss counts one up and yields false, so the index stops at the first match.
    const auto matches = [&](const auto& alternative) { return alternative.tag == tag || (++index, false); };
    if (!std::apply([&](const auto&... each) { return (matches(each) || ...); }, table.alternatives)) {
      throw Error("unknown variant");
    }
    return index;
  }

  template <class ReadFields>
  static Variant read_alternative(std::size_t index, ReadFields read_fields) {
    std::optional<Variant> variant;
    const auto read = [&]<class T>(const detail::Alternative<T>&) {
      // Counts down to the wanted entry: index 1 passes the first and takes the second.
      if (index-- != 0) return false;
      T value{};
      read_fields(value);
      variant.emplace(std::move(value));
      return true;
    };
    std::apply([&](const auto&... each) { return (read(each) || ...); }, table.alternatives);
    return std::move(*variant);
  }
};

}  // namespace zelto::json
