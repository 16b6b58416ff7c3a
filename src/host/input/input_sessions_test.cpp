/*
 * Checks the rules for sessions against a scripted seat that writes down what the system was asked
 * to do. The fixture turns each call into a list of log entries, with the error text at the end if
 * the call failed, so one comparison covers both the effect and the answer. Reading the log
 * empties it, so each list holds what has happened since the last reading. Time is a fixed
 * instant, which makes the end of a grant exact.
 */
#include "host/input/input_sessions.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "host/input/grant_test.hpp"
#include "platform/scripted/scripted_seat.hpp"

namespace zelto::host {
namespace {

using namespace std::chrono_literals;
using platform::ScriptedSeat;
using testing::ElementsAre;
using testing::IsEmpty;
using wire::Input;
namespace input = wire::input;

class HostInput : public testing::Test {
protected:
  // Throws when the session is refused, so a bare call to it is a check as well.
  Uuid open() { return sessions_.open(granted(peer, start), start).value(); }

  /// What the system was sent for a packet, or why it was not.
  std::vector<std::string> inject(const Uuid& session, const Input& packet) {
    return log_of(sessions_.inject(session, peer, packet, start));
  }
  std::vector<std::string> revoke(const Uuid& session) { return log_of(sessions_.revoke(session)); }

  std::vector<std::string> log_of(const InputSessionResult& result) {
    // The call has already run when its result gets here, so the log holds what it sent before it
    // failed.
    std::vector<std::string> log = seat_->take_log();
    if (!result) log.push_back(input_session_error_text(result.error()));
    return log;
  }

  void let_system_take_input(bool takes) {
    seat_->with_script([=](ScriptedSeat::Script& script) { script.takes_input = takes; });
  }

  const BootInstant start{};
  const wire::AuthenticatedPeer peer = some_peer();
  const std::shared_ptr<ScriptedSeat> seat_ = seat_with_one_display();
  bool is_permitted_ = true;
  // Declared last, since its injector is built from `seat_` and its permit reads `is_permitted_`
  // through the fixture. It is also the first to be destroyed.
  InputSessions sessions_{build_os_input_injector(
      seat_, {""}, {std::make_shared<std::atomic<bool>>(false), [this] { return is_permitted_; }})};
};

constexpr const char* no_grant = "session has no active input grant";

TEST_F(HostInput, passes_on_what_the_viewer_sent) {
  const Uuid session = open();
  // The cases share one session and depend on their order: the second release of key 4 sends
  // nothing because the first one already let go, and the click releases what the button event
  // pressed. Buttons count from 1 in a packet and from 0 in the log, so 4 shows as 3. A pointer on
  // display 1 is unsupported because one display is reached, with index 0.
  const std::pair<Input, std::vector<std::string>> cases[] = {
      {input::Pointer{0, 65535, 0}, {"move 65535,0"}},
      {input::Wheel{-120, 240}, {"wheel vertical 240", "wheel horizontal -120"}},
      {input::Text{SecretText("жa")}, {"type ж", "type a"}},
      {input::Key{4, true}, {"scan 30 down"}},
      {input::Key{4, true}, {"scan 30 down"}},  // held down long enough to repeat
      {input::Key{4, false}, {"scan 30 up"}},
      {input::Key{4, false}, {}},
      {input::Button{4, true}, {"button 3 down"}},
      {input::ButtonClick{4, false, 2}, {"button 3 up"}},
      {input::Button{6, true}, {"invalid input event"}},
      {input::Pointer{1, 0, 0}, {"input event is unsupported"}},
  };
  for (const auto& [packet, expected] : cases) EXPECT_EQ(inject(session, packet), expected);
  // The cases above leave nothing held, so the empty list below can come only from the refused
  // press.
  is_permitted_ = false;
  EXPECT_THAT(inject(session, input::Key{4, true}), ElementsAre("OS input permission is required"));
  EXPECT_THAT(inject(session, input::Key{4, false}), IsEmpty()) << "what was refused is not held";
}

TEST_F(HostInput, needs_a_current_grant_and_the_sender_that_it_was_given_to) {
  const Uuid session = open();
  const Input packet = input::Wheel{0, 120};
  wire::AuthenticatedPeer other = peer;
  // The same viewer over another connection: the transcript hash alone makes the grant not match.
  other.transcript_hash = {9};
  EXPECT_EQ(log_of(sessions_.inject(session, other, packet, start)), std::vector<std::string>{no_grant});
  // The grant made at `start` is over by 900 seconds. The session itself is still there, as the
  // accepted packet below shows.
  EXPECT_EQ(log_of(sessions_.inject(session, peer, packet, start + 900s)), std::vector<std::string>{no_grant});
  EXPECT_THAT(inject(Uuid::random(), packet), ElementsAre(no_grant));
  EXPECT_THAT(inject(session, packet), ElementsAre("wheel vertical 120"));
  EXPECT_THAT(revoke(session), IsEmpty());
  EXPECT_THAT(inject(session, packet), ElementsAre(no_grant));
  EXPECT_THAT(revoke(session), IsEmpty()) << "unknown by now";

  EXPECT_FALSE(sessions_.open(granted(peer, start), start + 900s)) << "too late";
  EXPECT_FALSE(sessions_.open(granted(peer, start, false), start)) << "only the screen is shared";
}

TEST_F(HostInput, has_room_for_32_sessions) {
  const Uuid first = open();
  // Starts at 1, because `first` already takes one of the 32 places.
  for (int i = 1; i < 32; ++i) open();
  const auto refused = sessions_.open(granted(peer, start), start);
  ASSERT_FALSE(refused);
  EXPECT_EQ(input_session_error_text(refused.error()), "input session capacity reached");
  // This session holds nothing, so revoking it frees its place at once, and the `open` that
  // follows would throw if it did not.
  revoke(first);
  open();
}

TEST_F(HostInput, releases_a_key_with_the_last_hand_on_it) {
  const Uuid first = open();
  const Uuid second = open();
  EXPECT_THAT(inject(first, input::Key{4, true}), ElementsAre("scan 30 down"));
  // The key is already down for the system, so the second press is noted without being sent, and
  // the first release leaves it down.
  EXPECT_THAT(inject(second, input::Key{4, true}), IsEmpty());
  EXPECT_THAT(inject(first, input::Key{4, false}), IsEmpty());
  EXPECT_THAT(inject(second, input::Key{4, false}), ElementsAre("scan 30 up"));
}

TEST_F(HostInput, lets_go_of_all_that_one_session_holds_and_of_nothing_else) {
  const Uuid session = open();
  const Uuid other = open();
  // Both sessions hold the left Shift key (usage 225, scan code 42), and each has buttons of its
  // own. `inject` empties the log, so the lists below show releases alone.
  const auto hold_some = [&] {
    inject(session, input::Key{225, true});
    inject(session, input::Button{3, true});
    inject(session, input::ButtonClick{1, true, 2});
    inject(other, input::Key{225, true});
    inject(other, input::ButtonClick{2, true, 1});
  };
  hold_some();
  // Shift stays down for the other session. The buttons come in order of their number, not in the
  // order of pressing: 3 was pressed before 1.
  EXPECT_THAT(inject(session, input::ReleaseAll{}), ElementsAre("button 0 up", "button 2 up"));
  hold_some();
  EXPECT_THAT(revoke(session), ElementsAre("button 0 up", "button 2 up"));
  // The last holder of Shift is leaving, so now its release is sent.
  EXPECT_THAT(revoke(other), ElementsAre("scan 42 up", "button 1 up"));
}

TEST_F(HostInput, lets_go_of_everything_at_the_end_and_keeps_in_mind_what_was_refused) {
  const Uuid session = open();
  inject(session, input::Key{225, true});
  inject(session, input::Key{4, true});
  inject(session, input::ButtonClick{3, true, 1});
  inject(session, input::Button{1, true});
  // Key 5 was never pressed, so this must leave no trace in the lists below.
  inject(session, input::Key{5, false});
  let_system_take_input(false);
  inject(session, input::ReleaseAll{});
  let_system_take_input(true);
  // All four releases were refused the first time and are still held, so asking again sends each
  // of them. Keys come before buttons.
  EXPECT_THAT(inject(session, input::ReleaseAll{}),
              ElementsAre("scan 30 up", "scan 42 up", "button 0 up", "button 2 up"));
  EXPECT_THAT(inject(session, input::ReleaseAll{}), IsEmpty());

  inject(session, input::Key{4, true});
  EXPECT_TRUE(sessions_.revoke_all());
  // `revoke_all` gives no list of its own, so the log is read directly.
  EXPECT_THAT(seat_->take_log(), ElementsAre("scan 30 up"));
}

TEST_F(HostInput, keeps_a_revoked_session_until_everything_is_released) {
  const Uuid session = open();
  inject(session, input::Key{4, true});
  inject(session, input::ButtonClick{1, true, 1});
  let_system_take_input(false);
  const std::string refusal = "OS input failed: Windows submitted 0/1 events; host security may require local approval";
  // The first refusal does not stop the round: the button is tried too, but one error is reported
  // for both.
  EXPECT_THAT(inject(session, input::ReleaseAll{}), ElementsAre("refused scan 30 up", "refused button 0 up", refusal));
  EXPECT_THAT(revoke(session),
              ElementsAre("refused scan 30 up", "refused button 0 up", "2 input releases remain pending"));
  let_system_take_input(true);
  // The system takes input again, but the failed revocation has already closed the grant, so no
  // new press gets through.
  EXPECT_THAT(inject(session, input::Key{5, true}), ElementsAre(no_grant));
  // The session was kept with both entries, so revoking it again can finish the releases.
  EXPECT_THAT(revoke(session), ElementsAre("scan 30 up", "button 0 up"));
}

}  // namespace
}  // namespace zelto::host
