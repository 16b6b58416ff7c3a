#include "upkeep/approved_scripts.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>

#include "backend/service_config.hpp"
#include "base/clock.hpp"
#include "base/error.hpp"
#include "platform/log.hpp"
#include "platform/scripts.hpp"
#include "upkeep/script_run.hpp"

namespace zelto::upkeep {
namespace {

constexpr std::string_view log_category = "script_audit";

/// The host that a computer must find to reach our services.
std::string service_host() {
  const auto url = net::Url::parse(backend::built_in_service_config().identity_url);
  return std::string(require(url, "Invalid identity service configuration").host_name());
}

}  // namespace

std::vector<ApprovedScript> approved_script_catalogue() {
  return {
      {"system_info", "System & OS summary", "Show OS version, kernel, hardware model, memory, and uptime.",
       "Inventory"},
      {"network_check", "Network & DNS check",
       fmt::format("Show active IP addresses, default gateway, and DNS resolution to {}.", service_host()), "Network"},
      {"disk_health", "Disk space overview", "Show mounted filesystems and available disk capacity.", "Health"},
      {"top_processes", "Top CPU & memory processes", "List the 15 busiest processes by CPU usage.", "Health"},
      {"flush_dns", "Flush DNS cache", "Clear the local DNS resolver cache to resolve stale host lookups.", "Network"},
  };
}

ApprovedScriptRun run_approved_script_by_id(std::string_view id) {
  const std::vector<ApprovedScript> catalogue = approved_script_catalogue();
  const auto script = std::ranges::find(catalogue, id, &ApprovedScript::id);
  if (script == catalogue.end()) {
    platform::append_log_line(log_category, fmt::format("refused unknown script id={}", id));
    throw EngineError(fmt::format("Unknown or unapproved script '{}'", id));
  }

  const Instant start = SteadyClock::now();
  ScriptRun run = run_script(platform::diagnostic_script(id, service_host()));
  const auto duration = std::chrono::duration_cast<std::chrono::milliseconds>(SteadyClock::now() - start).count();
  platform::append_log_line(log_category, fmt::format("ran id={} exit={} duration_ms={}", id, run.exit_code, duration));
  return {script->id, script->name, run.exit_code, std::move(run.output), static_cast<std::uint64_t>(duration)};
}

}  // namespace zelto::upkeep
