#include "registration/going_offline.hpp"

#include <chrono>
#include <limits>

#include "account/failure_of.hpp"
#include "async/one_shot.hpp"
#include "async/task.hpp"
#include "base/error.hpp"
#include "features/files/file_owner_registry.hpp"

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;
using session::EngineCore;
using session::EngineSharedState;
using session::EngineStatus;
using session::Phase;

constexpr const char* revoked = "Disconnected; sharing and retained video revoked";

/// A registration on its way out. `generation` is new, so that nothing of the old one shows any more.
struct Departure {
  async::Task<> supervisor;
  std::uint64_t generation = 0;
};

Departure begin_departure(EngineSharedState& shared) {
  require(!shared.cleaning_up.get(), "Session cleanup is already running");
  shared.stopping.raise();
  require(shared.generation < std::numeric_limits<std::uint64_t>::max(), "Connection generation exhausted");
  ++shared.generation;
  shared.cleaning_up.set(true);
  shared.end_registration(revoked);
  shared.status = EngineStatus();
  shared.status.message = revoked;
  return {std::exchange(shared.supervisor, {}), shared.generation};
}

async::Awaitable<> wait_for_supervisor(async::Task<> supervisor) {
  if (!supervisor) co_return;
  const auto ready = co_await async::race(supervisor, async::after(3s));
  if (ready.index() == 0) co_return;
  supervisor.abort();
  co_await supervisor.join();
}

/// Does all the steps, and gives the first failure.
async::Awaitable<std::optional<EngineError>> clear_up(EngineCore core) {
  const auto media = co_await account::failure_of(core.media_owners->wait_for_all());
  const auto files = co_await account::failure_of(core.part<features::FileOwnerRegistry>()->finish_all());
  const auto recordings = co_await account::failure_of(core.recordings->finish_all());
  co_return media ? media : files ? files : recordings;
}

async::Awaitable<> depart(EngineCore core, Departure departure, async::Reply<std::optional<EngineError>> ended) {
  co_await wait_for_supervisor(std::move(departure.supervisor));
  std::optional<EngineError> failure = co_await clear_up(core);
  {
    const auto shared = co_await core.shared->lock();
    shared->cleaning_up.set(false);
    if (failure && shared->generation == departure.generation) {
      shared->status.phase = Phase::error;
      shared->status.message = failure->what();
    }
  }
  ended.send(std::move(failure));
}

using Answer = async::Answer<std::optional<EngineError>>;

/// Begins to go offline. That is a task of its own, which no caller can break off half-way.
Answer start_departure(const async::Executor& executor, const EngineCore& core, EngineSharedState& shared) {
  auto [reply, answer] = async::make_one_shot<std::optional<EngineError>>();
  async::spawn(executor, depart(core, begin_departure(shared), std::move(reply))).detach("going offline");
  return std::move(answer);
}

async::Awaitable<> wait_for_end(Answer ended) {
  const auto failure = co_await ended.receive();
  if (failure && *failure) throw **failure;
}

}  // namespace

async::Awaitable<> disconnect_device(EngineCore core) {
  const async::Executor executor = co_await boost::asio::this_coro::executor;
  auto shared = co_await core.shared->lock();
  Answer ended = start_departure(executor, core, *shared);
  shared.unlock();
  co_await wait_for_end(std::move(ended));
}

async::Awaitable<> disconnect_for_good(EngineCore core) {
  const async::Executor executor = co_await boost::asio::this_coro::executor;
  bool was_leaving = false;
  while (true) {
    auto shared = co_await core.shared->lock();
    if (auto worker = std::exchange(shared->support_worker, {})) {
      shared.unlock();
      worker.abort();
      co_await worker.join();
      continue;
    }
    if (!shared->cleaning_up.get()) {
      if (was_leaving && !shared->commands) {
        require(shared->status.phase != Phase::error, shared->status.message);
        co_return;
      }
      Answer ended = start_departure(executor, core, *shared);
      shared.unlock();
      co_return co_await wait_for_end(std::move(ended));
    }
    was_leaving = true;
    auto changes = shared->cleaning_up.changes();
    shared.unlock();
    co_await take(changes);
  }
}

}  // namespace zelto::registration
