#pragma once

#include <optional>
#include <string_view>

#include "base/bytes.hpp"
#include "base/json_codec.hpp"
#include "base/json_reader.hpp"
#include "base/json_record.hpp"
#include "base/json_tagged.hpp"
#include "base/json_value.hpp"
#include "base/json_words.hpp"
#include "base/json_writer.hpp"
#include "base/secret.hpp"

// A record is declared once, beside its type. The table reads it, as an object or as an array of its values, and
// writes it:
//
//     struct Server {
//       std::vector<std::string> urls;
//       std::optional<std::string> username;  // absent or null: nothing
//       SecretText credential;
//       std::uint16_t retries = 3;
//     };
//     constexpr auto json_record(json::Tag<Server>) {
//       return json::record(json::field("urls", &Server::urls),
//                           json::field("username", &Server::username),
//                           json::field("credential", &Server::credential),
//                           json::field("retries", &Server::retries, json::defaulted));
//     }
//
//     const auto server = json::read<Server>(body);   // throws json::Error
//     const SecretText text = json::write(server);
//
// `strict_record` refuses unknown keys. Records hold numbers, texts, UUIDs, optionals, vectors, arrays, pairs, maps,
// other records, `json::Value` (any value, as a tree) and `json::Held` (any value, decoded later). `json::as<Form>`
// gives one field another form, `json::Codec` describes a type that no table can.
//
// Words for an enumeration, and a variant whose alternatives are told apart by a member:
//
//     constexpr auto json_words(json::Tag<Role>) {
//       return json::words<Role>({{"host", Role::host}, {"controller", Role::controller}});
//     }
//     using Message = std::variant<Ready, Prewarm>;
//     constexpr auto json_tagged(json::Tag<Message>) {
//       return json::tagged("type", json::alternative<Ready>("ready"), json::alternative<Prewarm>("prewarm"));
//     }
namespace zelto::json {

/// The whole text must be one value of that type, with only white space around it.
template <class T>
T read(BytesView text) {
  Reader reader(text);
  T value = Codec<T>::read(reader);
  reader.finish();
  return value;
}

template <class T>
T read(std::string_view text) {
  return read<T>(as_bytes(text));
}

/// For callers to whom an unreadable text is no text.
template <class T>
std::optional<T> try_read(BytesView text) {
  try {
    return read<T>(text);
  } catch (const Error&) {
    return std::nullopt;
  }
}

template <class T>
std::optional<T> try_read(std::string_view text) {
  return try_read<T>(as_bytes(text));
}

template <class T>
SecretText write(const T& value, Layout layout = Layout::compact) {
  SecretText text;
  Writer writer(text, layout);
  Codec<T>::write(writer, value);
  return text;
}

/// What the same value gives as a text; so a tree, which keeps one member for each key, has lost repeated ones.
template <class T>
T from_value(const Value& value) {
  return read<T>(write(value).view());
}

template <class T>
Value to_value(const T& value) {
  return read<Value>(write(value).view());
}

}  // namespace zelto::json
