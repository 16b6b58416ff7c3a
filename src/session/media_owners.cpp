#include "session/media_owners.hpp"

#include <algorithm>
#include <system_error>

#include "async/blocking.hpp"
#include "base/error.hpp"

namespace zelto::session {
namespace {

constexpr std::ptrdiff_t most_peers = 128, most_colleagues = 64;

/// The end of a thread is waited for by whoever drops it, so that happens where one may wait.
void let_go(std::shared_ptr<async::Runtime> runtime) {
  async::run_blocking([runtime = std::move(runtime)]() mutable { runtime.reset(); });
}

/// Nothing when the system has no thread to give.
std::shared_ptr<async::Runtime> start_thread(MediaOwnerKind kind) {
  try {
    return std::make_shared<async::Runtime>(
        async::RuntimeOptions{.name = kind == MediaOwnerKind::peer ? "zelto-remote-peer" : "zelto-remote-colleague"});
  } catch (const std::system_error&) {
    return nullptr;
  }
}

}  // namespace

MediaOwnerRegistry::~MediaOwnerRegistry() {
  for (Owner& owner : *owners_.lock("")) let_go(std::move(owner.runtime));
}

async::Awaitable<> MediaOwnerRegistry::run(Body body, std::shared_ptr<std::atomic<Progress>> progress,
                                           async::Cell<int> endings) {
  Progress end = Progress::failed;
  try {
    co_await std::exchange(body, nullptr)();
    end = Progress::ended;
  } catch (...) {  // whoever collects the owner tells of it
  }
  *progress = end;
  endings.update([](int& count) { ++count; });
}

/// Takes out what has ended, up to the first one that failed. False when there was one.
bool MediaOwnerRegistry::collect(std::vector<Owner>& owners, const Wanted& wanted) {
  for (auto owner = owners.begin(); owner != owners.end();) {
    if (owner->lives() || !wanted(*owner)) {
      ++owner;
      continue;
    }
    const bool failed = *owner->progress == Progress::failed;
    let_go(std::move(owner->runtime));
    owner = owners.erase(owner);
    if (failed) return false;
  }
  return true;
}

void MediaOwnerRegistry::start(const async::StopFlag& cancel, MediaOwnerKind kind, const Uuid& owner_id,
                               std::size_t allowance, Body body) {
  const auto is_crowded = [&](const std::vector<Owner>& owners) {
    const auto same_kind = std::ranges::count(owners, kind, &Owner::kind);
    if (kind == MediaOwnerKind::colleague) return same_kind >= most_colleagues;
    const auto same_id =
        std::ranges::count_if(owners, [&](const Owner& owner) { return owner.kind == kind && owner.id == owner_id; });
    return same_kind >= most_peers || same_id > static_cast<std::ptrdiff_t>(allowance);
  };

  const char* refusal = nullptr;  // thrown outside the lock, which would count as broken
  {
    const auto owners = owners_.lock("Media owner registry unavailable");
    if (cancel.is_raised()) {
      refusal = "The connection was cancelled";
    } else if (!collect(*owners, [](const Owner&) { return true; })) {
      refusal = "A prior media owner failed";
    } else if (is_crowded(*owners)) {
      refusal = "A prior media owner is still stopping";
    } else if (auto thread = start_thread(kind)) {
      const Owner& owner = owners->emplace_back(Owner{kind, owner_id, std::move(thread)});
      owner.runtime->spawn(run(std::move(body), owner.progress, endings_)).detach("media owner");
    } else {
      refusal = "Cannot start the remote media owner";
    }
  }
  if (refusal != nullptr) throw EngineError(refusal);
}

void MediaOwnerRegistry::rename(const Uuid& owner_id, const Uuid& new_id) {
  const auto owners = owners_.lock("Media owner registry unavailable");
  const auto found = std::ranges::find(*owners, owner_id, &Owner::id);
  if (found != owners->end()) found->id = new_id;
}

async::Awaitable<> MediaOwnerRegistry::wait_until_ended(Wanted wanted, Duration limit, Sentences sentences) {
  auto endings = endings_.changes();
  auto late = async::after(limit);
  while (true) {
    bool waits = false;
    bool is_sound = true;
    {
      const auto owners = owners_.lock(sentences.unavailable);
      waits = std::ranges::any_of(*owners, [&](const Owner& owner) { return owner.lives() && wanted(owner); });
      if (!waits) is_sound = collect(*owners, wanted);
    }
    require(is_sound, sentences.failed);
    if (!waits) co_return;
    const auto ready = co_await async::race(endings, late);
    require(ready.index() == 0, sentences.late);
  }
}

async::Awaitable<> MediaOwnerRegistry::wait_for_prior(std::optional<Uuid> owner_id, Duration limit) {
  return wait_until_ended(
      [owner_id](const Owner& owner) {
        return owner.kind == MediaOwnerKind::peer && (!owner_id || owner.id == *owner_id);
      },
      limit,
      {"Media owner registry is unavailable", "A previous media owner failed",
       "The previous transport has not finished cleanup"});
}

async::Awaitable<> MediaOwnerRegistry::wait_for_all(Duration limit) {
  return wait_until_ended([](const Owner&) { return true; }, limit,
                          {"Media owner registry unavailable", "A media owner failed during cleanup",
                           "A media owner has not finished cleanup; quitting was postponed"});
}

}  // namespace zelto::session
