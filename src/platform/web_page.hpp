#pragma once

#include <string_view>

namespace zelto::platform {

/// Shows a web page in the person's browser. Blocks for up to three seconds; false when no browser could be started.
bool shell_open_url(std::string_view address);

}  // namespace zelto::platform
