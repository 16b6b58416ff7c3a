#pragma once

#include "wire/signin_settings.hpp"

namespace zelto::helper {

/// What the set-up left for the host. Blocks, and throws `EngineError`.
wire::SigninSettings read_signin_settings();

}  // namespace zelto::helper
