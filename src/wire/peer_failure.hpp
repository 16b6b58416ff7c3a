#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "base/error.hpp"

namespace zelto::wire {

// Every failure that ends a session reaches a person as one sentence. The record layer throws its own; a step that only
// answers "no" gets the sentence that stands beside its declaration, or one of these.

inline constexpr std::string_view remote_certificate_error_text = "The actual remote DTLS certificate is unavailable";
inline constexpr std::string_view clipboard_refusal_text = "The clipboard content cannot be transferred";

/// `or_fail(decode_input_packet(record), input_packet_error_text)`
template <class T>
T or_fail(std::optional<T> result, std::string_view sentence) {
  if (!result) throw EngineError(std::string(sentence));
  return std::move(*result);
}

/// `or_fail(consent.decide(true, now), session_consent_error_text)`
inline void or_fail(bool done, std::string_view sentence) {
  if (!done) throw EngineError(std::string(sentence));
}

}  // namespace zelto::wire
