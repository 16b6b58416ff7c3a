#pragma once

#include <algorithm>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>

namespace zelto {

/// A failure that a person will read: its text is the sentence that the application shows.
class EngineError : public std::runtime_error {
public:
  explicit EngineError(std::string sentence) : std::runtime_error(without_zero_bytes(std::move(sentence))) {}

private:
  /// The sentence would end there. Services can put one into their messages.
  static std::string without_zero_bytes(std::string sentence) {
    std::ranges::replace(sentence, '\0', ' ');
    return sentence;
  }
};

/// Ends the operation with this sentence unless the condition holds.
inline void require(bool condition, std::string_view sentence) {
  if (!condition) throw EngineError(std::string(sentence));
}

/// The value; without one the operation ends with this sentence.
template <class T>
T require(std::optional<T> value, std::string_view sentence) {
  if (!value) throw EngineError(std::string(sentence));
  return *std::move(value);
}

}  // namespace zelto
