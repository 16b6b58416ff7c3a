#include "media/capture_error.hpp"

#include <fmt/format.h>

namespace zelto::media {

std::string capture_error_text(const CaptureError& error) {
  switch (error.kind) {
    case CaptureError::Kind::permission_required:
      return "screen recording permission is required";
    case CaptureError::Kind::target_unavailable:
      return "capture target is no longer available";
    case CaptureError::Kind::timed_out:
      return "capture operation timed out";
    case CaptureError::Kind::failed:
      return fmt::format("capture stopped: {}", error.sentence);
    case CaptureError::Kind::stopped:
      return "capture stopped";
  }
  return {};
}

CaptureError capture_error_from(const platform::Failure& failure) {
  using Kind = platform::Failure::Kind;
  if (failure.kind == Kind::access_denied || failure.kind == Kind::access_lost) {
    return {CaptureError::Kind::target_unavailable};
  }
  if (failure == platform::Failure::belongs_to_wayland()) {
    return CaptureError::failed(
        "Wayland lets nobody share this screen. Sign out, and choose a desktop with X11 or Xorg where you sign in");
  }
  return CaptureError::failed(fmt::format("Windows desktop capture failed (0x{:08X})", failure.code));
}

}  // namespace zelto::media
