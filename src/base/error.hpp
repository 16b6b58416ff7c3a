#pragma once

#include <stdexcept>
#include <string>

namespace zelto {

/// A failure that a person will read: its text is the sentence that the application shows.
class EngineError : public std::runtime_error {
public:
  explicit EngineError(const std::string& sentence) : std::runtime_error(sentence) {}
};

}  // namespace zelto
