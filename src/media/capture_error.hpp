#pragma once

#include <string>
#include <string_view>
#include <utility>

#include "platform/failure.hpp"

namespace zelto::media {

/// Why there is no picture of the screen.
struct CaptureError {
  enum class Kind {
    permission_required,  // the thread is not where the person at the computer is
    target_unavailable,   // the display is gone or changed; it may come back
    timed_out,
    failed,
    stopped,
  };

  Kind kind;
  std::string sentence = {};  // of `failed`

  static CaptureError failed(std::string sentence) { return {Kind::failed, std::move(sentence)}; }
  bool operator==(const CaptureError&) const = default;
};

std::string capture_error_text(const CaptureError& error);

/// What a failure of the computer's screen facilities means for a capture.
CaptureError capture_error_from(const platform::Failure& failure);

}  // namespace zelto::media
