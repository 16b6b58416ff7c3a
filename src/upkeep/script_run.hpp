#pragma once

#include <cstdint>
#include <string>

namespace zelto::upkeep {

/// What came of a script. One that took too long was ended, and has the exit code -1.
struct ScriptRun {
  std::int32_t exit_code = 0;
  std::string output;
};

/// Runs one of our own scripts for at most 15 seconds and keeps the beginning of its output. Blocks; a script that
/// can't run throws `EngineError`.
ScriptRun run_script(std::string script);

}  // namespace zelto::upkeep
