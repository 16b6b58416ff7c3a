#include "upkeep/device_health.hpp"

#include <fmt/format.h>

#include "base/error.hpp"
#include "platform/scripts.hpp"
#include "upkeep/script_run.hpp"

namespace zelto::upkeep {

DeviceHealth decode_device_health(std::string_view text) try {
  return json::read<DeviceHealth>(text);
} catch (const json::Error& error) {
  throw EngineError(fmt::format("Invalid health JSON: {}", error.what()));
}

DeviceHealth collect_device_health() {
  const ScriptRun run = run_script(platform::device_health_script());
  require(run.exit_code == 0 && !run.output.empty(), "Unable to collect device health snapshot");
  // The system's loader may complain on lines of its own before the script can silence it.
  return decode_device_health(std::string_view(run.output).substr(0, run.output.find('\n')));
}

}  // namespace zelto::upkeep
