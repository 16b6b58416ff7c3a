#include "session/ending.hpp"

#include <gtest/gtest.h>

namespace zelto::session {
namespace {

using Cause = Ending::Cause;

TEST(Ending, of_a_connection_is_that_of_its_session_when_no_other_carries_it) {
  ConnectionFlags taken_over, last, carries, stopped, gone;
  taken_over.hold_end.set(true);
  stopped.stop.raise();
  gone.done.raise();
  struct Case {
    const char* name;
    const ConnectionFlags& own;
    std::optional<ConnectionFlags> replaced;
    bool told, peer_left, broken;  // whether the session ends
  };
  const Case cases[] = {
      {"the only one", last, {}, true, true, true},
      {"one that is replaced", taken_over, {}, false, false, false},
      {"a new one that has not taken over", last, carries, true, false, false},
      {"a new one that has taken over", last, stopped, true, true, true},
      {"a new one after the one before has ended", last, gone, true, true, true},
      {"one of several that never took over", taken_over, carries, false, false, false},
  };
  for (const Case& each : cases) {
    const OtherConnection other = other_connection(each.own, each.replaced);
    EXPECT_EQ(ends_session(Cause::told, other), each.told) << each.name;
    EXPECT_EQ(ends_session(Cause::peer_left, other), each.peer_left) << each.name;
    EXPECT_EQ(ends_session(Cause::broken, other), each.broken) << each.name;
  }
}

}  // namespace
}  // namespace zelto::session
