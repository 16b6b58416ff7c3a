#pragma once

#include <string>

#include "base/clock.hpp"
#include "base/error.hpp"

namespace zelto {

/// Why a registration, a session or a request to a service ended, and whether trying again may help.
class SessionError : public EngineError {
public:
  SessionError(std::string sentence, bool retryable) : EngineError(std::move(sentence)), retryable(retryable) {}

  bool retryable;
  /// How long this computer had been registered. Only a registration that ended says so.
  Duration connected_for{};
};

/// For what may pass by itself.
inline SessionError session_error_from_message(std::string sentence) {
  return {std::move(sentence), true};
}

/// For what will not.
inline SessionError final_session_error(std::string sentence) {
  return {std::move(sentence), false};
}

}  // namespace zelto
