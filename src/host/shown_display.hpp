#pragma once

#include <string>

#include "session/engine_core.hpp"
#include "session/session.hpp"

namespace zelto::host {

/// The display of this computer that the viewer of a session sees, by its id.
std::string shown_display(const session::EngineCore& core, const session::Session& session);

}  // namespace zelto::host
