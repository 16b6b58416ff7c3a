#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "session/engine_core.hpp"

namespace zelto::session {

/// What tests show in place of a display. Nobody may see it unattended.
constexpr std::string_view test_display = "qa-relay-fixture";

/// Lets people with access see this display while nobody sits at the computer; without a display nobody can any more.
/// Turning it off holds at once, whatever the sentence that may follow. Failures are thrown as `EngineError`.
async::Awaitable<> set_unattended_sharing(const EngineCore& core, std::optional<std::string> source, bool control);

}  // namespace zelto::session
