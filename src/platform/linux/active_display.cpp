#include "platform/linux/active_display.hpp"

#include <systemd/sd-login.h>

#include "platform/linux/login_session.hpp"

namespace zelto::platform {

Result<std::string> ActiveDisplay::operator()() {
  if (display_.empty()) return tl::unexpected(Failure::not_found());
  int active = session_.empty() ? -1 : sd_session_is_active(session_.c_str());
  if (active <= 0) {  // it may have ended, or handed the server on
    session_ = login_session_of(display_);
    active = session_.empty() ? 1 : sd_session_is_active(session_.c_str());
  }
  if (active == 0) return tl::unexpected(Failure::access_denied());
  return display_;
}

}  // namespace zelto::platform
