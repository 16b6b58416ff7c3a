/*
 * Loads the identity on a worker; the closure copies core.device_identity and so needs no
 * reference to `core`.
 */
#include "commands/this_device.hpp"

#include "async/worker.hpp"

namespace zelto::commands {

Awaitable<> load_device_identity(const EngineCore& core, bool create) {
  co_await async::on_worker(
      [cell = core.device_identity, create] { account::ensure_device_identity_loaded(*cell, create); },
      "Device identity storage is unavailable");
}

}  // namespace zelto::commands
