#pragma once

#include <string>

#include "base/clock.hpp"
#include "base/error.hpp"

namespace zelto {

/// Why a registration, a session or a request to a service ended.
class SessionError : public EngineError {
public:
  using EngineError::EngineError;

  /// How long this computer had been registered. Only a registration that ended says so.
  Duration connected_for{};
};

/// For what may pass by itself.
inline SessionError session_error_from_message(std::string sentence) {
  return SessionError(std::move(sentence));
}

/// For what will not.
inline SessionError final_session_error(std::string sentence) {
  return SessionError(std::move(sentence), Cause::refused);
}

}  // namespace zelto
