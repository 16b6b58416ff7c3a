#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <tuple>
#include <type_traits>
#include <utility>
#include <variant>

#include "async/awaitable.hpp"
#include "async/parker.hpp"
#include "async/turn.hpp"

namespace zelto::async {

/// Something that one can wait for: the receiving end of a queue, a cell's reader, an answer, a point in time.
/// `try_take` hands over what is there at once; `watchers` is told of every change after which it may succeed.
template <class S>
concept Source = requires(S& source) {
  typename S::value_type;
  { source.try_take() } -> std::same_as<std::optional<typename S::value_type>>;
  { source.watchers() } -> std::same_as<WatchList*>;
};

template <class S>
concept SourceReference = Source<std::remove_cvref_t<S>>;

/// A source that becomes ready by itself says when.
template <class S>
concept TimedSource = Source<S> && requires(S& source) {
  { source.deadline() } -> std::convertible_to<std::optional<Instant>>;
};

/// A source with a bool in it takes part in a race only while that is true. So does an empty handle of a task, a queue
/// or a question.
template <Source S>
bool takes_part(const S& source) {
  if constexpr (std::is_constructible_v<bool, const S&>) return static_cast<bool>(source);
  return true;
}

/// Ready from a point in time on.
class At {
public:
  using value_type = std::monostate;
  explicit At(Instant when) : when_(when) {}
  std::optional<std::monostate> try_take() const {
    if (SteadyClock::now() < when_) return std::nullopt;
    return std::monostate{};
  }
  WatchList* watchers() const { return nullptr; }
  std::optional<Instant> deadline() const { return when_; }

private:
  Instant when_;
};

inline At at(Instant when) {
  return At(when);
}
inline At after(Duration duration) {
  return At(SteadyClock::now() + duration);
}

/// A source that can be switched off: see `when`.
template <Source S>
class When {
public:
  using value_type = typename S::value_type;

  When(bool is_on, S& source) : is_on_(is_on && takes_part(source)), source_(source) {}

  explicit operator bool() const { return is_on_; }
  std::optional<value_type> try_take() { return source_.try_take(); }
  WatchList* watchers() { return source_.watchers(); }
  std::optional<Instant> deadline() const
    requires TimedSource<S>
  {
    return source_.deadline();
  }

private:
  bool is_on_;
  S& source_;
};

/// The source, or one that is never ready. For what is of no use just now, and for what has ended: a closed queue and
/// an ended line stay ready for ever. `co_await race(when(is_open, commands), line)`
template <class S>
When<std::remove_reference_t<S>> when(bool is_on, S&& source [[clang::lifetimebound]]) {
  return {is_on, source};
}

namespace detail {

/// A place in a source's list of watchers, if it has one.
struct Watch {
  template <class S>
  explicit Watch(std::pair<S*, Parker*> where) {
    WatchList* const watchers = takes_part(*where.first) ? where.first->watchers() : nullptr;
    if (watchers != nullptr) place.emplace(*watchers, *where.second);
  }
  std::optional<WatchList::Place> place;
};

/// Counts on with each fair race of the process.
std::size_t next_turn();

template <class S>
void take_earlier_deadline(S& source, std::optional<Instant>& earliest) {
  if constexpr (TimedSource<S>) {
    if (!takes_part(source)) return;
    const std::optional<Instant> deadline = source.deadline();
    if (deadline && (!earliest || *deadline < *earliest)) earliest = deadline;
  }
}

/// Looks at each source once, beginning with number `first`, and takes the first item found.
template <class Ready, class Sources, std::size_t... I>
std::optional<Ready> take_first(Sources& sources, std::size_t first, std::index_sequence<I...>) {
  constexpr std::size_t count = sizeof...(I);
  std::optional<Ready> ready;
  for (std::size_t step = 0; step < count && !ready; ++step) {
    const std::size_t wanted = (first + step) % count;
    (void)((I == wanted &&
            [&] {
              auto& source = std::get<I>(sources);
              if (!takes_part(source)) return true;
              if (auto item = source.try_take()) ready.emplace(std::in_place_index<I>, std::move(*item));
              return true;
            }()) ||
           ...);
  }
  return ready;
}

template <bool fair, class... Sources>
Awaitable<std::variant<typename Sources::value_type...>> race(Sources&... sources) {
  using Ready = std::variant<typename Sources::value_type...>;
  std::tuple<Sources&...> all(sources...);
  const Executor executor = co_await boost::asio::this_coro::executor;
  if (turn_is_over()) co_await let_others_go_first(executor);
  fail_if_aborted(executor, co_await boost::asio::this_coro::cancellation_state);
  Parker parker(executor);
  const std::tuple<std::conditional_t<true, Watch, Sources>...> watches(std::pair(&sources, &parker)...);
  while (true) {
    const std::size_t first = fair ? next_turn() % sizeof...(Sources) : 0;
    if (auto ready = take_first<Ready>(all, first, std::index_sequence_for<Sources...>())) co_return std::move(*ready);
    std::optional<Instant> earliest;
    (take_earlier_deadline(sources, earliest), ...);
    co_await parker.park(earliest);
  }
}

}  // namespace detail

/// Waits until one of the sources is ready and takes exactly that one item; the others keep theirs. When several are
/// ready, the one named first wins. The result's index tells which it was. An abort comes before whatever is ready.
template <SourceReference... Sources>
auto race(Sources&&... sources) {
  return detail::race<false>(sources...);
}

/// The same, but sources that are always ready take turns.
template <SourceReference... Sources>
auto race_fairly(Sources&&... sources) {
  return detail::race<true>(sources...);
}

/// Waits for one source.
template <SourceReference S>
Awaitable<typename std::remove_cvref_t<S>::value_type> take(S&& source) {
  auto ready = co_await detail::race<false>(source);
  co_return std::get<0>(std::move(ready));
}

}  // namespace zelto::async
