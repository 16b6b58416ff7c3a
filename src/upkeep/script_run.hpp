#pragma once

#include <cstdint>
#include <string>

namespace zelto::upkeep {

/// What came of a script.
struct ScriptRun {
  std::int32_t exit_code = 0;
  std::string output;
};

/// Runs one of our own scripts and keeps the beginning of its output. One that takes longer than 15 seconds is ended,
/// and has the exit code -1. Blocks; a script that can't run throws `EngineError`.
ScriptRun run_script(std::string script);

}  // namespace zelto::upkeep
