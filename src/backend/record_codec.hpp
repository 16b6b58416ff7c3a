#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json.hpp"

namespace zelto::backend {

/// Reads the whole body of an answer; throws `json::Error`.
template <class T>
using Decoder = T (*)(BytesView body);

/// For callers to whom an unreadable body is none.
template <class T>
std::optional<T> try_decode(Decoder<T> decode, BytesView body) {
  try {
    return decode(body);
  } catch (const json::Error&) {
    return std::nullopt;
  }
}

/// Appends one record to a text, as the application gets it.
template <class T>
using Encoder = void (*)(const T& record, SecretText& out);

template <class T>
void append_record(const T& record, SecretText& out) {
  json::Writer writer(out);
  json::Codec<T>::write(writer, record);
}

// Answers that are a single value.
inline constexpr Decoder<Uuid> decode_json_uuid = json::read;
inline constexpr Decoder<SecretText> decode_json_string = json::read;
inline constexpr Decoder<bool> decode_json_bool = json::read;
inline constexpr Decoder<std::int32_t> decode_json_i32 = json::read;
inline constexpr Decoder<std::uint32_t> decode_json_u32 = json::read;
inline constexpr Decoder<json::Value> decode_json_value = json::read;
inline constexpr Decoder<std::vector<json::Value>> decode_json_value_list = json::read;

}  // namespace zelto::backend
