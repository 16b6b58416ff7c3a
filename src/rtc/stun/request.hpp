#pragma once

#include <algorithm>
#include <utility>

#include "base/clock.hpp"
#include "rtc/stun/message.hpp"

namespace zelto::rtc::stun {

/// How often a request is repeated, and for how long.
struct Patience {
  Duration first_pause = std::chrono::milliseconds(250);
  Duration longest_pause = std::chrono::milliseconds(1600);
  /// A server behind a slow stream may answer as late as 5 seconds after the first try.
  Duration give_up_after = std::chrono::seconds(8);
};

/// A request on its way: repeated with growing pauses until it is answered or given up.
class Request {
public:
  /// The message counts as sent at `now`.
  Request(Instant now, const TransactionId& id, Bytes message, Patience patience)
      : id_(id),
        message_(std::move(message)),
        patience_(patience),
        next_(now + patience.first_pause),
        end_(now + patience.give_up_after) {}

  const TransactionId& id() const { return id_; }
  const Bytes& message() const { return message_; }
  Instant deadline() const { return std::min(next_, end_); }

  enum class Step { wait, repeat, give_up };
  Step step(Instant now) {
    if (now >= end_) return Step::give_up;
    if (now < next_) return Step::wait;
    patience_.first_pause = std::min(2 * patience_.first_pause, patience_.longest_pause);
    next_ = now + patience_.first_pause;
    return Step::repeat;
  }

private:
  TransactionId id_;
  Bytes message_;
  Patience patience_;
  Instant next_;
  Instant end_;
};

}  // namespace zelto::rtc::stun
