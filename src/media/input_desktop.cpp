/*
 * Compares the calling thread's desktop with the one that takes input, asking anew on each call,
 * and keeps one flag for the whole process that is set but not cleared here.
 */
#include "media/input_desktop.hpp"

#include <atomic>

namespace zelto::media {
namespace {

std::atomic<bool> is_sign_in_host = false;

}  // namespace

void follow_input_desktop(platform::InputDesktops& desktops) {
  const auto wanted = desktops.input_desktop();
  if (wanted && *wanted != desktops.thread_desktop()) desktops.move_thread(*wanted);
}

bool thread_on_input_desktop(platform::InputDesktops& desktops) {
  if (!desktops.is_interactive()) return false;
  const std::string own = desktops.thread_desktop();
  const auto wanted = desktops.input_desktop();
  // An empty name for the thread's own desktop is no match, even if the input desktop's name were
  // empty too.
  return !own.empty() && wanted && *wanted == own;
}

bool sign_in_host_mode() {
  return is_sign_in_host;
}

void enter_sign_in_host_mode() {
  is_sign_in_host = true;
}

}  // namespace zelto::media
