#include "host/input/input_injector.hpp"

#include <chrono>
#include <thread>
#include <utility>

#include "async/blocking.hpp"
#include "async/end_of_process.hpp"

namespace zelto::host {
namespace {

using namespace std::chrono_literals;

/// A system that refuses for so long has other worries.
constexpr Duration time_to_release = 2min;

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

/// Work that has begun may need the sessions for longer than their owner. The last one lets go, on a thread that may
/// block.
struct HostInputInjector::Kept {
  Kept(async::Unfinished::Work work, std::unique_ptr<OsInputInjector> injector)
      : work(std::move(work)), sessions(std::move(injector)) {}
  ~Kept() {
    const auto access = sessions.try_lock();
    const Instant end = SteadyClock::now() + time_to_release;
    while (access && !(*access)->revoke_all() && SteadyClock::now() < end && !async::has_all_work_ended()) {
      std::this_thread::sleep_for(250ms);
    }
  }
  Kept(const Kept&) = delete;
  Kept& operator=(const Kept&) = delete;

  const async::Unfinished::Work work;  // ends after the sessions are gone
  Sessions sessions;
};

HostInputInjector::HostInputInjector(std::unique_ptr<OsInputInjector> injector, const async::Unfinished& unfinished) {
  const auto kept = std::make_shared<Kept>(unfinished.begin(), std::move(injector));
  sessions_ = {kept, &kept->sessions};
}

HostInputInjector::~HostInputInjector() {
  async::run_blocking([sessions = std::move(sessions_)] {});
}

async::Awaitable<tl::expected<Uuid, InputSessionError>> HostInputInjector::open_input_session(
    wire::SessionConsent grant) {
  const auto sessions = co_await sessions_->lock();
  co_return sessions->open(grant, BootClock::now());
}

async::Awaitable<InputSessionResult> HostInputInjector::inject_input_for_session(Uuid session,
                                                                                 wire::SessionConsent grant,
                                                                                 wire::AuthenticatedPeer sender,
                                                                                 std::vector<std::string> display_ids,
                                                                                 wire::Input packet) {
  return in_turn(sessions_, [=, packet = std::move(packet)](InputSessions& sessions) {
    const BootInstant now = BootClock::now();
    const auto renewed = sessions.renew(session, grant, now);
    if (!renewed) return renewed;
    sessions.reach(display_ids);
    return sessions.inject(session, sender, packet, now);
  });
}

async::Awaitable<> HostInputInjector::release_repeated_keys(Uuid session) {
  return in_turn(sessions_, [=](InputSessions& sessions) { sessions.release_repeated_keys(session); });
}

}  // namespace zelto::host
