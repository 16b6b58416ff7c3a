#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <string>

#include "upkeep/script_run.hpp"

namespace zelto::upkeep {

inline constexpr std::int32_t not_run_exit_code = -1;
inline constexpr std::int32_t stopped_exit_code = -2;

/// Runs a script of those who look after the computer, in a folder of its own. Blocks. What it printed comes back as a
/// text that fits into a message to the service, and a failure as such a text too.
ScriptRun run_agent_script(std::string script, std::chrono::seconds time_limit);

/// The beginning of what a script printed, also when it is no text.
std::string agent_output_text(std::string_view output, bool was_stopped);

}  // namespace zelto::upkeep
