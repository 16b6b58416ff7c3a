/*
 * Gives coroutines access to input sessions that sit behind one lock. Opening and renewing run
 * under the lock on the spot, while injecting and revoking carry the lock to a thread that may
 * block. The sessions are shared with that work, so they may outlive the injector object, and a
 * failed revocation is repeated in the background until it succeeds or the sessions are gone.
 */
#include "host/input_injector.hpp"

#include <chrono>
#include <thread>
#include <utility>

#include "async/blocking.hpp"

namespace zelto::host {
namespace {

/// Runs `work` on a thread that may block, once all earlier work is done. The lock goes along with the work, which may
/// outlive its waiter.
template <class Work>
async::Awaitable<std::invoke_result_t<Work&, InputSessions&>> in_turn(
    std::shared_ptr<async::Locked<InputSessions>> sessions, Work work) {
  struct Job {
    // Declared before the lock, so that it is destroyed after it and the lock is given up while
    // its owner still exists.
    std::shared_ptr<async::Locked<InputSessions>> sessions;
    async::Locked<InputSessions>::Access access;
    Work work;
    auto operator()() { return work(*access); }
  };
  auto access = co_await sessions->lock();
  co_return co_await async::blocking(Job{std::move(sessions), std::move(access), std::move(work)});
}

void revoke_again(const std::weak_ptr<async::Locked<InputSessions>>& sessions, const Uuid& session) {
  while (true) {
    std::this_thread::sleep_for(std::chrono::milliseconds(250));
    // Held for one round only, so that this loop doesn't keep the sessions alive while it sleeps.
    // A busy lock just costs another round.
    const auto present = sessions.lock();
    if (!present) return;
    const auto access = present->try_lock();
    if (access && (*access)->revoke(session)) return;
  }
}

}  // namespace

HostInputInjector::HostInputInjector(std::unique_ptr<media::OsInputInjector> injector,
                                     const async::Unfinished& unfinished) {
  // Work that has begun may hold the sessions longer than this object.
  struct Kept {
    Kept(async::Unfinished::Work work, std::unique_ptr<media::OsInputInjector> injector)
        : work(std::move(work)), sessions(std::move(injector)) {}
    async::Unfinished::Work work;  // ends after the sessions are gone
    Sessions sessions;
  };
  const auto kept = std::make_shared<Kept>(unfinished.begin(), std::move(injector));
  // Points at the sessions but shares ownership of the whole Kept, so the work lasts as long as
  // they do.
  sessions_ = {kept, &kept->sessions};
}

HostInputInjector::~HostInputInjector() {
  // Hands over this object's reference, so that if it is the last, the sessions are destroyed on a
  // thread that may block.
  async::run_blocking([sessions = std::move(sessions_)] {});
}

async::Awaitable<tl::expected<Uuid, media::InputSessionError>> HostInputInjector::open_input_session(
    wire::SessionConsent grant) {
  const auto sessions = co_await sessions_->lock();
  co_return sessions->open(grant, BootClock::now());
}

async::Awaitable<InputSessionResult> HostInputInjector::renew_input_session(Uuid session, wire::SessionConsent grant) {
  const auto sessions = co_await sessions_->lock();
  co_return sessions->renew(session, grant, BootClock::now());
}

async::Awaitable<InputSessionResult> HostInputInjector::inject_input_for_session(Uuid session,
                                                                                 wire::AuthenticatedPeer sender,
                                                                                 wire::Input packet) {
  return in_turn(sessions_, [=, packet = std::move(packet)](InputSessions& sessions) mutable {
    // The clock is read once the lock is held, so time spent waiting counts against the consent.
    return sessions.inject(session, sender, std::move(packet), BootClock::now());
  });
}

async::Awaitable<InputSessionResult> HostInputInjector::revoke_input_session(Uuid session) {
  auto result = co_await in_turn(sessions_, [=](InputSessions& sessions) { return sessions.revoke(session); });
  if (!result) async::run_blocking([=, sessions = std::weak_ptr(sessions_)] { revoke_again(sessions, session); });
  co_return result;
}

}  // namespace zelto::host
