#pragma once

#include <algorithm>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>

namespace zelto {

/// What can be done about a failure.
enum class Cause {
  passing,    // trying again may help
  refused,    // the answer would be the same
  overtaken,  // what it was done for is no longer as it was
};

/// A failure that a person will read: its text is the sentence that the application shows. Code asks for the cause.
class EngineError : public std::runtime_error {
public:
  explicit EngineError(std::string sentence, Cause cause = Cause::passing)
      : std::runtime_error(without_zero_bytes(std::move(sentence))), cause(cause) {}

  Cause cause;

private:
  /// The sentence would end there. Services can put one into their messages.
  static std::string without_zero_bytes(std::string sentence) {
    std::ranges::replace(sentence, '\0', ' ');
    return sentence;
  }
};

/// Ends the operation with this sentence unless the condition holds.
inline void require(bool condition, std::string_view sentence, Cause cause = Cause::passing) {
  if (!condition) throw EngineError(std::string(sentence), cause);
}

/// The value; without one the operation ends with this sentence.
template <class T>
T require(std::optional<T> value, std::string_view sentence) {
  if (!value) throw EngineError(std::string(sentence));
  return *std::move(value);
}

}  // namespace zelto
