#include "session/update_gate.hpp"

#include <gtest/gtest.h>

namespace zelto::session {
namespace {

TEST(UpdateGate, waits_for_two_minutes_after_a_session) {
  using Answer = UpdateDecision::Answer;
  using std::chrono::milliseconds;
  UpdateGate gate;
  gate.note(false, BootInstant(milliseconds(0)));
  EXPECT_EQ(gate.decide(false, BootInstant(milliseconds(0))).answer, Answer::go);
  gate.note(true, BootInstant(milliseconds(1'000)));
  gate.note(false, BootInstant(milliseconds(2'000)));
  const struct {
    milliseconds after;
    Answer answer;
    std::uint64_t seconds_left;
  } cases[] = {
      {milliseconds(0), Answer::wait, 120},     {milliseconds(30'000), Answer::wait, 90},
      {milliseconds(30'500), Answer::wait, 89}, {milliseconds(119'500), Answer::wait, 1},
      {milliseconds(120'000), Answer::go, 0},
  };
  for (const auto& [after, answer, seconds_left] : cases) {
    const BootInstant now(milliseconds(1'000) + after);
    EXPECT_EQ(gate.decide(false, now).answer, answer) << after.count();
    EXPECT_EQ(gate.decide(false, now).seconds_left, seconds_left) << after.count();
    EXPECT_EQ(gate.decide(true, now).answer, Answer::busy);
  }
}

}  // namespace
}  // namespace zelto::session
