#include <chrono>
#include <utility>

#include "async/blocking.hpp"
#include "base/product.hpp"
#include "base/text.hpp"
#include "platform/scripts.hpp"
#include "session/view/status_snapshot.hpp"
#include "upkeep/agent_commands.hpp"
#include "upkeep/agent_script.hpp"

namespace zelto::upkeep {
namespace {

using namespace std::chrono_literals;
using session::Phase;

constexpr Duration before_first_report = 20s;
constexpr Duration between_reports = 30s;
constexpr Duration between_inventories = 900s;
constexpr std::size_t largest_inventory = 8192;

/// Whether the service hears this computer.
bool is_online(Phase phase) {
  return phase == Phase::ready || phase == Phase::active || phase == Phase::incoming || phase == Phase::deciding ||
         phase == Phase::negotiating;
}

}  // namespace

std::optional<std::string> collect_inventory(bool always_on) {
  const ScriptRun run = run_agent_script(platform::device_health_script(), 40s);
  if (run.exit_code != 0) return std::nullopt;
  // The system's loader may complain on lines of its own before the script can silence it.
  const std::string_view output = trim(run.output);
  auto inventory = json::try_read<json::Value>(output.substr(output.rfind('\n') + 1));
  if (!inventory || inventory->object() == nullptr) return std::nullopt;
  json::Value::Object& members = *inventory->object();
  members.insert_or_assign(SecretText("app_version"), product::version);
  members.insert_or_assign(SecretText("always_on"), always_on);
  const SecretText text = json::write(*inventory);
  return text.size() <= largest_inventory ? std::optional(std::string(text.view())) : std::nullopt;
}

async::Awaitable<> AgentCommands::report(session::EngineCore core, session::RegistrationQueue registration) {
  const async::Clock clock = core.account->clock;
  std::optional<BootInstant> inventory_sent;
  Duration pause = before_first_report;
  while (true) {
    co_await async::take(clock.after(std::exchange(pause, between_reports)));
    if (registration.is_closed()) co_return;
    const session::EngineStatus status = co_await session::build_remote_status(core);
    if (!is_online(status.phase)) continue;
    std::optional<std::string> inventory;
    if (!inventory_sent || clock.now() - *inventory_sent >= between_inventories) {
      const auto kind = (co_await core.shared->lock())->registered_as;
      const bool always_on = kind == session::RegistrationKind::startup_host;
      inventory = co_await async::blocking([always_on] { return collect_inventory(always_on); });
      if (inventory) inventory_sent = clock.now();
    }
    co_await registration.send(session::command::AgentReport{std::move(inventory), session::DepartedResult(result_)});
  }
}

}  // namespace zelto::upkeep
