/*
 * Puts a coroutine to sleep until a wake-up, a deadline or an abort, and keeps the lists through
 * which a change reaches its sleepers. A wake-up sets a flag and posts a cancel of the timer; the
 * sleeper uses up the flag, or waits on the timer. Places link themselves into a list, so waiting
 * allocates nothing there.
 */
#include "async/parker.hpp"

#include "async/race.hpp"
#include "async/turn.hpp"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <cassert>

namespace zelto::async {

/// The sleeping itself is a timer without end: when a runtime is dropped, it destroys its timers' waiters, and with
/// them the coroutine that sleeps here. The timer is touched on the executor only.
struct Parker::State {
  explicit State(Executor executor) : timer(std::move(executor)) {}
  boost::asio::steady_timer timer;
  std::atomic<bool> woken = false;
};

Parker::Parker(Executor executor) : state_(std::make_shared<State>(std::move(executor))) {}
Parker::~Parker() = default;

void Parker::wake() {
  // While the flag is set, a cancel has been posted already or is about to be, so further calls
  // add none.
  if (state_->woken.exchange(true)) return;
  boost::asio::post(state_->timer.get_executor(), [weak = std::weak_ptr<State>(state_)] {
    if (const auto state = weak.lock()) state->timer.cancel();
  });
}

Awaitable<> Parker::park(std::optional<Instant> deadline) {
  // A kept wake-up is used up without sleeping. Its cancel may still be queued and end a later
  // sleep early, which is why `race` looks again after each `park`.
  if (!state_->woken.exchange(false)) {
    state_->timer.expires_at(deadline.value_or(Instant::max()));
    // As a tuple, the cancelled wait gives an error code instead of throwing.
    co_await state_->timer.async_wait(boost::asio::as_tuple(boost::asio::use_awaitable));
    state_->woken.exchange(false);
  }
  detail::fail_if_aborted(state_->timer.get_executor(), co_await boost::asio::this_coro::cancellation_state);
}

Awaitable<> sleep_for(Duration duration) {
  Parker parker(co_await boost::asio::this_coro::executor);
  co_await parker.park(SteadyClock::now() + duration);
}

std::size_t detail::next_turn() {
  static std::atomic<std::size_t> turn = 0;
  return turn.fetch_add(1, std::memory_order_relaxed);
}

WatchList::~WatchList() {
  assert(first_ == nullptr);
}

void WatchList::wake_all() {
  // A place cannot leave during the walk, since its destructor needs this mutex.
  const std::lock_guard lock(mutex_);
  for (Place* place = first_; place != nullptr; place = place->next_) place->parker_.wake();
}

WatchList::Place::Place(WatchList& list, Parker& parker) : list_(list), parker_(parker) {
  const std::lock_guard lock(list_.mutex_);
  next_ = list_.first_;
  if (next_ != nullptr) next_->previous_ = this;
  list_.first_ = this;
}

WatchList::Place::~Place() {
  const std::lock_guard lock(list_.mutex_);
  (previous_ != nullptr ? previous_->next_ : list_.first_) = next_;
  if (next_ != nullptr) next_->previous_ = previous_;
}

}  // namespace zelto::async
