#include <gtest/gtest.h>

#include "session/session.hpp"

namespace zelto::session {
namespace {

using namespace std::chrono_literals;

/// A session whose permit and peer's ticket last until 1000 and 2000, a hundred seconds from its start.
struct RunningSession {
  RunningSession() {
    permit.set(2000, start.instant + 100s);
    session.set_peer_expiry(1000);
  }
  Moment start{.unix_time = 900};
  SessionPermit permit;
  Session session{{.started = start.instant}, permit};
};

TEST(Session, goes_on_only_while_everything_holds) {
  struct Case {
    const char* name;
    Duration age;
    std::uint64_t unix_time;
    bool expected;
  };
  for (const Case& tried : {Case{"fresh", 0s, 900, true}, Case{"at the last moment", 99s, 999, true},
                            Case{"the peer's ticket expired", 50s, 1000, false},
                            Case{"the permit's deadline passed", 100s, 900, false}, Case{"no clock", 0s, 0, false}}) {
    RunningSession running;
    EXPECT_EQ(running.session.may_continue({running.start.instant + tried.age, tried.unix_time}), tried.expected)
        << tried.name;
    EXPECT_EQ(running.session.ended().is_raised(), !tried.expected) << tried.name;
    EXPECT_EQ(running.session.may_continue(running.start), tried.expected) << tried.name;
  }
}

TEST(Session, has_eight_hours) {
  RunningSession running;
  running.permit.set(100'000, running.start.instant + 9h);
  running.session.set_peer_expiry(100'000);
  EXPECT_TRUE(running.session.may_continue({running.start.instant + 8h - 1s, 50'000}));
  EXPECT_FALSE(running.session.may_continue({running.start.instant + 8h, 50'000}));
}

/// Others go on under another permit, so the end of the line is told by the line.
TEST(Session, pauses_with_its_line) {
  RunningSession running;
  running.permit.stop().raise();
  EXPECT_FALSE(running.session.may_continue(running.start));
  EXPECT_FALSE(running.session.ended().is_raised());
}

TEST(Session, keeps_one_part_of_each_kind) {
  struct Held {
    int value = 0;
  };
  struct Other {
    int value = 0;
  };
  const RunningSession running;
  running.session.part<Held>()->value = 1;
  EXPECT_EQ(running.session.part<Held>()->value, 1);
  EXPECT_EQ(running.session.part<Other>()->value, 0);
}

}  // namespace
}  // namespace zelto::session
