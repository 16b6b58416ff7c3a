#pragma once

#include <cstddef>
#include <string>
#include <utility>
#include <variant>

namespace zelto::host {

/// Why the host's system did not take an input event.
struct OsInputError {
  enum class Kind { permission_required, unsupported, failed };

  Kind kind;
  std::string sentence = {};  // of `failed`

  static OsInputError failed(std::string sentence) { return {Kind::failed, std::move(sentence)}; }
  bool operator==(const OsInputError&) const = default;
};

std::string os_input_error_text(const OsInputError& error);

struct NoActiveGrant {};
struct CapacityReached {};
struct InvalidEvent {};
struct ReleasesPending {
  std::size_t count;
};

/// Why a session's remote input failed.
using InputSessionError = std::variant<NoActiveGrant, CapacityReached, InvalidEvent, OsInputError, ReleasesPending>;

std::string input_session_error_text(const InputSessionError& error);

}  // namespace zelto::host
