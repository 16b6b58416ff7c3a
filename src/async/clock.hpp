#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <variant>

#include "async/race.hpp"

namespace zelto::async {

/// The time by which a long-lived task sleeps and judges lifetimes. It goes on while the computer sleeps, and a wait
/// that ended meanwhile is over a second after waking at the latest. A test lets it skip what nobody wants to sit
/// through. Copies are the same clock.
class Clock {
public:
  class Alarm;

  Clock();

  BootInstant now() const;
  /// Seconds since 1970 as the services count; 0 when the computer does not know.
  std::uint64_t unix_now() const;

  /// A source that is ready when so much time has passed.
  Alarm after(Duration duration) const;

  void skip(Duration duration) const;

  /// Skips to the next moment for which somebody waits, and tells how far that was. Nothing when nobody does.
  std::optional<Duration> skip_to_next_alarm() const;

private:
  struct State;
  std::shared_ptr<State> state_;
};

class Clock::Alarm {
public:
  using value_type = std::monostate;

  Alarm(const Alarm&) = delete;
  Alarm& operator=(const Alarm&) = delete;
  ~Alarm();

  std::optional<std::monostate> try_take() const;
  WatchList* watchers() const;
  std::optional<Instant> deadline() const;

private:
  friend class Clock;
  Alarm(std::shared_ptr<State> state, BootInstant when);

  std::shared_ptr<State> state_;
  BootInstant when_;
};

}  // namespace zelto::async
