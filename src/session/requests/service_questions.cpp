/*
 * Puts questions about devices, pairing, the one-time password and transport preparation to the
 * registration, after checking the phase under the state lock. Where the status changes, it does
 * so only after the command is queued. Preparing a transport is merely a hint and is dropped
 * without an error when it cannot be passed on.
 */
#include "session/requests/service_questions.hpp"

#include <algorithm>

#include "async/blocking.hpp"
#include "backend/input_checks.hpp"
#include "base/error.hpp"
#include "session/requests/post_command.hpp"
#include "session/requests/unattended_off.hpp"

namespace zelto::session {
namespace {

constexpr std::size_t most_asked_hosts = 64;

bool is_reachable(Phase phase) {
  return phase == Phase::incoming || phase == Phase::outgoing || phase == Phase::active || phase == Phase::ready;
}

}  // namespace

async::Awaitable<> query_device_presence(const EngineCore& core, std::vector<std::uint32_t> hosts) {
  require(hosts.size() <= most_asked_hosts && std::ranges::all_of(hosts, backend::is_connection_id),
          "Invalid device list");
  const auto shared = co_await core.shared->lock();
  if (!is_reachable(shared->status.phase)) co_return;
  // While the service is away an application may ask again and again. The word that ends a session needs room, too.
  require(!shared->commands || shared->commands.free_places() > registration_queue_capacity / 2, service_is_busy);
  // With a queue, this is reached only if more than 16 of its 32 places are free. Without one, the
  // check above lets the call through so that it fails here with `connect_first`.
  post_registration_command(*shared, command::QueryPresence{std::move(hosts)}, connect_first);
}

async::Awaitable<> check_device_pairing(const EngineCore& core, std::optional<Uuid> confirmation) {
  const auto shared = co_await core.shared->lock();
  EngineStatus& status = shared->status;
  require(status.phase == Phase::ready, "Make this computer available to check device pairing");
  require(!confirmation || (status.pairing && status.pairing->request_id == *confirmation),
          "Check for a current pairing request before confirming");
  post_registration_command(*shared, command::CheckPairing{confirmation}, connect_first);
  // Confirming needs a pairing request in the status, so clearing it keeps the same one from being
  // confirmed twice.
  status.pairing.reset();
  status.pairing_message = "Checking device pairing…";
}

async::Awaitable<> change_support_code(const EngineCore& core, bool required) {
  // Taken before the state lock and held until the marker is written, so that two changes in quick
  // succession write their markers in the order of their commands.
  const auto gate = co_await marker_gate().lock();
  {
    const auto shared = co_await core.shared->lock();
    EngineStatus& status = shared->status;
    require(status.phase == Phase::ready, "Make this computer available before changing its one-time password");
    post_registration_command(*shared, command::ChangeSupportCode{required}, connect_first);
    status.support_code.reset();
    status.code_required = required;
  }
  co_await async::blocking([required] { set_one_time_password_marker(required); });
}

async::Awaitable<> prewarm_transport(const EngineCore& core, bool on) {
  const auto shared = co_await core.shared->lock();
  // Stopping is passed on in whatever phase, starting only in a reachable one.
  if (!shared->commands || (on && !is_reachable(shared->status.phase))) co_return;
  shared->commands.try_send(on ? RegistrationCommand(command::PrewarmTransport{true}) : command::StopPrewarm{});
}

}  // namespace zelto::session
