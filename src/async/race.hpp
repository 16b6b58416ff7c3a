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

namespace detail {

/// A place in a source's list of watchers, if it has one.
struct Watch {
  explicit Watch(std::pair<WatchList*, Parker*> where) {
    if (where.first != nullptr) place.emplace(*where.first, *where.second);
  }
  std::optional<WatchList::Place> place;
};

/// Counts on with each fair race of the process.
std::size_t next_turn();

template <class S>
void take_earlier_deadline(S& source, std::optional<Instant>& earliest) {
  if constexpr (TimedSource<S>) {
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
              auto item = std::get<I>(sources).try_take();
              if (item) ready.emplace(std::in_place_index<I>, std::move(*item));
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
  Parker parker(co_await boost::asio::this_coro::executor);
  const std::tuple<std::conditional_t<true, Watch, Sources>...> watches(std::pair(sources.watchers(), &parker)...);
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
/// ready, the one named first wins. The result's index tells which it was.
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
