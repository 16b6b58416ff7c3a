#include "host/input_injector.hpp"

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
    std::shared_ptr<async::Locked<InputSessions>> sessions;
    async::Locked<InputSessions>::Access access;
    Work work;
    auto operator()() { return work(*access); }
  };
  auto access = co_await sessions->lock();
  co_return co_await async::blocking(Job{std::move(sessions), std::move(access), std::move(work)});
}

}  // namespace

HostInputInjector::HostInputInjector(std::unique_ptr<media::OsInputInjector> injector)
    : sessions_(std::make_shared<Sessions>(std::move(injector))) {}

HostInputInjector::~HostInputInjector() {
  async::run_blocking([sessions = std::move(sessions_)] {});
}

async::Awaitable<tl::expected<Uuid, media::InputSessionError>> HostInputInjector::open_input_session(
    wire::SessionConsent grant) {
  const auto sessions = co_await sessions_->lock();
  co_return sessions->open(grant, BootClock::now());
}

async::Awaitable<InputSessionResult> HostInputInjector::inject_input_for_session(Uuid session,
                                                                                 wire::AuthenticatedPeer sender,
                                                                                 wire::Input packet) {
  return in_turn(sessions_, [=, packet = std::move(packet)](InputSessions& sessions) mutable {
    return sessions.inject(session, sender, std::move(packet), BootClock::now());
  });
}

async::Awaitable<InputSessionResult> HostInputInjector::revoke_input_session(Uuid session) {
  return in_turn(sessions_, [=](InputSessions& sessions) { return sessions.revoke(session); });
}

}  // namespace zelto::host
