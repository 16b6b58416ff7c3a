#pragma once

#include <optional>
#include <string>

#include "base/secret.hpp"

namespace zelto::helper {

/// The token by which a company lets this computer enrol itself: from ZELTO_DEPLOY_TOKEN, else a line of standard
/// input. Afterwards nobody finds it in the environment, and it is refused on the command line, where others could read
/// it. Throws `EngineError`.
SecretText read_deploy_token(const std::optional<std::string>& command_line_parameter);

}  // namespace zelto::helper
