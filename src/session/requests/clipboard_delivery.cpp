/*
 * Passes one clipboard transfer to the running session's queue and waits for its outcome. The
 * state lock is held only until the request is queued, so other requests can go on during the
 * wait.
 */
#include "session/requests/clipboard_delivery.hpp"

#include <chrono>

#include "base/error.hpp"

namespace zelto::session {

async::Awaitable<> send_clipboard(EngineCore core, Uuid session, bool push) {
  using namespace std::chrono_literals;
  auto [reply, answer] = async::make_one_shot<ClipboardRequest::Answer>();
  std::shared_ptr<Session> running;
  {
    const auto shared = co_await core.shared->lock();
    SessionEntry* const viewed = shared->find_watched_session(session);
    require(viewed != nullptr && viewed->clipboard, "The host has not granted active clipboard access");
    require(static_cast<bool>(viewed->link.clipboard), "Clipboard transport is closed");
    const async::Sent sent =
        viewed->link.clipboard.try_send(ClipboardRequest{push, SteadyClock::now() + 125s, std::move(reply)});
    require(sent == async::Sent::yes, "A clipboard transfer is already pending");
    running = viewed->link.session;
  }
  // The wait of 127 s is longer than the request's own limit of 125 s, so an answer given right at
  // that limit still gets here before the time-out.
  auto ready = co_await async::race(answer, running->ended(), async::after(127s));
  require(ready.index() != 2, "Clipboard transfer acknowledgment timed out");
  // An ended session and a reply dropped without an answer both become an empty result.
  const auto result = ready.index() == 0 ? std::get<0>(std::move(ready)) : std::nullopt;
  require(result.has_value(), "The clipboard transport closed");
  if (!*result) throw result->error();
}

}  // namespace zelto::session
