#include <gtest/gtest.h>

#include "base/error.hpp"
#include "session/chat_message.hpp"
#include "session/connection/peer_features.hpp"
#include "session/engine_core.hpp"
#include "session/prewarm.hpp"
#include "session/requests/stop_session.hpp"
#include "session/view/file_transfer_status.hpp"

namespace zelto::session {
namespace {

template <class Step>
std::string failure_of(Step step) {
  try {
    step();
    return {};
  } catch (const EngineError& failure) {
    return failure.what();
  }
}

TEST(EngineCore, shares_the_seat_with_the_other_engines_of_the_process) {
  const EngineCore first = new_engine_core(testing::TempDir());
  const EngineCore second = new_engine_core(testing::TempDir());
  EXPECT_EQ(first.seat, second.seat);
  EXPECT_NE(first.mirrors, second.mirrors);
}

TEST(SessionRegistry, finds_a_session_by_each_of_its_ids) {
  SessionRegistry sessions;
  EXPECT_EQ(find_active_session_entry(sessions), nullptr);
  for (std::uint32_t connection : {1, 2, 3}) open_outgoing_session(sessions, connection);
  sessions[1].session = Uuid::random();
  sessions[1].consent = Uuid::random();
  EXPECT_EQ(find_session_entry(sessions, sessions[1].id), &sessions[1]);
  EXPECT_EQ(find_session_entry(sessions, *sessions[1].session), &sessions[1]);
  EXPECT_EQ(find_session_entry(sessions, *sessions[1].consent), nullptr);
  EXPECT_EQ(find_session_by_consent_id(sessions, *sessions[1].consent), &sessions[1]);

  EXPECT_EQ(find_active_session_entry(sessions), &sessions[0]);
  sessions[2].phase = Phase::active;
  EXPECT_EQ(find_active_session_entry(sessions), &sessions[2]);

  EXPECT_EQ(remove_session_entry(sessions, Uuid::random()), std::nullopt);
  EXPECT_EQ(remove_session_entry(sessions, *sessions[1].session)->peer, 2u);
  EXPECT_EQ(sessions.size(), 2u);
}

TEST(SessionRegistry, closes_all_sessions_but_some) {
  SessionRegistry sessions;
  for (std::uint32_t connection : {1, 2, 3, 4}) open_outgoing_session(sessions, connection);
  sessions[3].session = Uuid::random();
  const async::StopFlag stop = sessions[2].link.stop.emplace();
  const std::vector<Uuid> kept = {*sessions[3].session, sessions[1].id};
  close_sessions_except(sessions, kept, "Connection lost");
  ASSERT_EQ(sessions.size(), 2u);
  EXPECT_EQ(sessions[0].peer, 2u);
  EXPECT_EQ(sessions[1].peer, 4u);
  EXPECT_TRUE(stop.is_raised());
}

/// A session of the list and the main one, each with a viewer's rights.
class StopSession : public testing::Test {
protected:
  StopSession() {
    open_outgoing_session(shared_.sessions, 1);
    entry().session = Uuid::random();
    entry().phase = Phase::active;
    entry().control = true;
    entry().link.stop.emplace();
    shared_.status.session = main_;
    shared_.status.control = true;
    shared_.link.stop.emplace();
  }
  SessionEntry& entry() { return shared_.sessions[0]; }

  const Uuid main_ = Uuid::random();
  EngineSharedState shared_;
};

TEST_F(StopSession, stops_here_first_and_tells_the_registration) {
  auto [commands, receiver] = async::make_queue<RegistrationCommand>(2);
  shared_.commands = commands;
  const auto told = [&] { return std::get<command::RemoveColleague>(receiver.try_take()->value()).session; };

  stop_session_entry(shared_, entry().id);
  EXPECT_EQ(told(), entry().session);
  EXPECT_EQ(entry().phase, Phase::closing);
  EXPECT_TRUE(entry().link.stop->is_raised());
  EXPECT_FALSE(entry().control);
  EXPECT_EQ(failure_of([&] { stop_session_entry(shared_, entry().id); }), "This session has already closed");

  stop_main_accepted_session(shared_, main_);
  EXPECT_EQ(told(), main_);
  EXPECT_EQ(shared_.status.phase, Phase::closing);
  EXPECT_TRUE(shared_.link.stop->is_raised());
  EXPECT_FALSE(shared_.status.control);
  EXPECT_EQ(failure_of([&] { stop_main_accepted_session(shared_, entry().id); }), "This session has already closed");
}

TEST_F(StopSession, sends_a_viewer_away_once_who_came_without_a_question) {
  auto [commands, receiver] = async::make_queue<RegistrationCommand>(1);
  shared_.commands = commands;
  shared_.status.peer = 2;
  const auto sent_away = [&] {
    stop_main_accepted_session(shared_, main_);
    return std::get<command::RemoveColleague>(receiver.try_take()->value()).viewer;
  };
  EXPECT_EQ(sent_away(), std::nullopt);
  shared_.status.phase = Phase::active;
  shared_.status.unattended_session = true;
  EXPECT_EQ(sent_away(), 2u);
  EXPECT_EQ(sent_away(), std::nullopt) << "it may have heard that, and ask anew";
}

TEST_F(StopSession, stops_here_also_when_nobody_can_be_told) {
  EXPECT_EQ(failure_of([&] { stop_session_entry(shared_, entry().id); }),
            "Sharing stopped locally; the connection service is disconnected");
  EXPECT_EQ(entry().phase, Phase::closing);
  auto [commands, receiver] = async::make_queue<RegistrationCommand>(0);
  shared_.commands = commands;
  EXPECT_EQ(failure_of([&] { stop_main_accepted_session(shared_, main_); }),
            "Sharing stopped locally; the connection service is busy");
  EXPECT_EQ(shared_.status.phase, Phase::closing);
}

TEST(UnattendedStatus, settles_what_was_pending) {
  using Change = UnattendedChange;
  const struct {
    std::optional<Change> pending;
    bool enabled;
    bool has_display;
    std::optional<Change> still_pending;
    bool now_enabled;
    bool keeps_display;
  } cases[] = {
      {Change::enabling, true, true, std::nullopt, true, true},
      {Change::enabling, true, false, std::nullopt, false, false},
      {Change::enabling, false, true, std::nullopt, false, false},
      {Change::disabling_after_enable, true, true, Change::disabling, true, true},
      {Change::disabling, true, true, std::nullopt, false, false},
      {std::nullopt, true, true, std::nullopt, false, false},
  };
  for (const auto& each : cases) {
    EngineStatus status;
    status.unattended_enabled = each.pending != Change::enabling;
    status.unattended_pending = each.pending;
    if (each.has_display) status.unattended_display = {"display", true};
    settle_unattended_status(status, each.enabled);
    const std::string name = each.pending ? std::string(json::word_of(*each.pending)) : "nothing pending";
    EXPECT_EQ(status.unattended_pending, each.still_pending) << name;
    EXPECT_EQ(status.unattended_enabled, each.now_enabled) << name;
    EXPECT_EQ(status.unattended_display.has_value(), each.keeps_display) << name;
  }
}

TEST(AnswersOfASession, have_their_members_in_order) {
  EXPECT_EQ(json::write(ChatMessage{3, true, "Hello"}), R"({"id":3,"mine":true,"text":"Hello"})");
  const FileTransferStatus status{
      true, {}, FileTransferEntry{{}, "a.txt", 10, 4, TransferPhase::paused, ""}, "Waiting"};
  EXPECT_EQ(json::write(status),
            R"({"connected":true,"incoming":null,"outgoing":{"id":"00000000-0000-0000-0000-000000000000",)"
            R"("name":"a.txt","size":10,"offset":4,"phase":"paused","message":""},"message":"Waiting"})");
}

TEST(PeerFeatures, offers_what_this_computer_can_do) {
  const auto last_three = [](const std::vector<std::string>& tokens) {
    return std::vector(tokens.end() - 3, tokens.end());
  };
  const auto all = peer_capability_tokens(true, true);
  EXPECT_EQ(all.size(), 15u);
  EXPECT_EQ(last_three(all), (std::vector<std::string>{"vrate2", "h264hi", "draw"}));
  const auto fewest = peer_capability_tokens(false, false);
  EXPECT_EQ(fewest.size(), 13u);
  EXPECT_EQ(last_three(fewest), (std::vector<std::string>{"join", "switch", "draw"}));
}

TEST(Prewarm, is_switched_off_by_one_value_only) {
  for (const auto& [value, enabled] : {std::pair("0", true), {"11", true}, {"", true}, {"1", false}}) {
    ::setenv("ZELTO_NO_PREWARM", value, 1);
    EXPECT_EQ(prewarm_enabled(), enabled) << value;
  }
  ::unsetenv("ZELTO_NO_PREWARM");
  EXPECT_TRUE(prewarm_enabled());
}

}  // namespace
}  // namespace zelto::session
