#pragma once

#include "base/clock.hpp"

namespace zelto::test {

/// A time for tests that passes only when told. While one exists, the clock that OpenSSL and libusrsctp read by
/// themselves shows it too, so that hours of retransmission take no time.
class TestClock {
public:
  TestClock() : now_(SteadyClock::now()) { show(); }
  ~TestClock();
  TestClock(const TestClock&) = delete;
  TestClock& operator=(const TestClock&) = delete;

  Instant now() const { return now_; }
  void move_to(Instant now) {
    now_ = now;
    show();
  }

private:
  void show() const;

  Instant now_;
};

}  // namespace zelto::test
