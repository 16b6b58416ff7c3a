#pragma once

#include <string>
#include <string_view>

namespace zelto::platform {

/// The login session that an X server of this computer belongs to; empty when there is none.
std::string login_session_of(std::string_view display);

}  // namespace zelto::platform
