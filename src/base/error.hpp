#pragma once

#include <algorithm>
#include <stdexcept>
#include <string>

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

}  // namespace zelto
