#pragma once

#include <string>

namespace zelto::platform {

/// How people know this computer; empty when it has no name.
std::string computer_name();

}  // namespace zelto::platform
