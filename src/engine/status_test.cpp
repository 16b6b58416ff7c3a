#include <fmt/format.h>

#include <thread>

#include "engine/engine_test.hpp"
#include "platform/session_marker.hpp"
#include "session/view/status_snapshot.hpp"
#include "support/eventually.hpp"

namespace zelto::engine {
namespace {

using namespace std::chrono_literals;

constexpr const char* stopped = "The session stopped; cleaning up the connection";

/// "ready: closing, outgoing" for the engine's phase and those of its sessions.
std::string phases(const json::Value& status) {
  std::string text(*status["phase"].text());
  const char* separator = ": ";
  for (const json::Value& session : *status["sessions"].array()) {
    text.append(std::exchange(separator, ", ")).append(*session["phase"].text());
  }
  return text;
}

class Status : public TestEngine {};

TEST_F(Status, tells_everything_about_a_session) {
  const auto id = [](std::uint8_t last) {
    Uuid id;
    id.bytes[15] = last;
    return id;
  };
  change([&](EngineSharedState& shared) {
    open_outgoing_session(shared.sessions, 123'456'789);
    SessionEntry& entry = shared.sessions[0];
    entry.id = id(1);
    entry.session = id(2);
    entry.consent = id(3);
    entry.device = 987'654'321;
    entry.phase = Phase::reconnecting;
    entry.message = "Say \"hello\"";
    entry.control = entry.clipboard = entry.files = entry.recording_permitted = true;
    entry.recording = {session::RecordingPhase::error, "The disk is full"};
    entry.recording_parts = {"/a.mp4", "/b.mp4"};
    entry.displays = 2;
    entry.display = 1;
    entry.print_jobs = {"/job.pdf"};
    entry.host_actions = {"lock"};
    entry.signin_id = 7;
    entry.host_macs = {"0a0b0c0d0e0f"};
    entry.meeting_offer = {id(4), "ab12-cd34-ef56"};
    entry.cursor_shape = "hand";
    entry.peer_features = {"join"};
    entry.connection_path = "direct";
    entry.connection_protocol = "udp";
    entry.rtt_ms = 0;
    entry.bitrate_kbps = 800;
    entry.started_at = 1'700'000'000;
    entry.password_limit.opened_with_password = true;
  });
  const std::string expected =
      R"({"id":"00000000-0000-0000-0000-000000000001","session":"00000000-0000-0000-0000-000000000002",)"
      R"("peer":123456789,"device":987654321,"phase":"reconnecting","message":"Say \"hello\"",)"
      R"("consent":"00000000-0000-0000-0000-000000000003","received":0,"control":true,"control_pending":false,)"
      R"("clipboard":true,"files":true,"recording_permitted":true,)"
      R"("recording":{"phase":"error","message":"The disk is full"},"recording_parts":["/a.mp4","/b.mp4"],)"
      R"("displays":2,"display":1,"display_all":false,"print_jobs":["/job.pdf"],"host_actions":["lock"],"signin_id":7,)"
      R"("host_macs":["0a0b0c0d0e0f"],"meeting_offer":["00000000-0000-0000-0000-000000000004","ab12-cd34-ef56"],)"
      R"("cursor_shape":"hand","peer_features":["join"],"joined_session":false,"switched":false,)"
      R"("quality":{"pictures":0,"pictures_per_second":0.0,"picture_age_ms":null},"connection_path":"direct",)"
      R"("connection_protocol":"udp","rtt_ms":0,"bitrate_kbps":800,"video_stalled":false,"started_at":1700000000,)"
      R"("reconnecting":false,"reconnect_failed":false,"password_session":{"ends_at":null,"seconds_left":null},)"
      R"("unattended_session":false,"unattended_refused":false})";
  EXPECT_THAT(call("remote_status").second, testing::HasSubstr("\"sessions\":[" + expected + "],"));
}

TEST_F(Status, tells_everything_about_the_people_around_a_hosted_session) {
  change([](EngineSharedState& shared) {
    session::EngineStatus& status = shared.status;
    status.last_refusal = {1, "No", 2};
    status.unattended_pending = session::UnattendedChange::disabling_after_enable;
    status.pairing = wire::PairingPrompt{{}, "Helper", "Customer"};
    status.colleagues = {{{}, 3, true, Phase::asking}};
    status.join_request = {{}, 4, 5, false, true};
    status.invitations = {{{}, 6, {}, 7, true, false, 8}};
    status.previous_recording = {session::RecordingPhase::saved_partial, {}};
  });
  const std::string nobody = "\"00000000-0000-0000-0000-000000000000\"";
  const std::string expected[] = {
      R"("last_refusal":{"peer":1,"message":"No","at":2})",
      R"("unattended_pending":"disabling_after_enable")",
      R"("pairing":{"request_id":)" + nobody + R"(,"provider_name":"Helper","customer_name":"Customer"})",
      R"("colleagues":[{"session":)" + nobody + R"(,"connection":3,"control":true,"state":"asking"}])",
      R"("join_request":{"session":)" + nobody +
          R"(,"connection":4,"inviter_connection":5,"control":false,"unattended":true})",
      R"("invitations":[{"invitation":)" + nobody + R"(,"host":6,"inviter":)" + nobody +
          R"(,"inviter_connection":7,"control":true,"unattended":false,"expires_at":8}])",
      R"("previous_recording":{"phase":"saved_partial"})",
  };
  const std::string answer = call("remote_status").second;
  for (const std::string& member : expected) EXPECT_THAT(answer, testing::HasSubstr(member));
}

TEST_F(Status, says_in_json_why_there_is_no_further_session) {
  const auto open = [&](std::uint32_t connection) {
    return change([&](EngineSharedState& shared) { open_outgoing_session(shared.sessions, connection); });
  };
  constexpr std::uint32_t first = 100'000'000;
  for (std::uint32_t i = 0; i < 63; ++i) EXPECT_EQ(open(first + i), Result(0, "null"));
  EXPECT_EQ(open(first), Result(1, R"({"hint":"already_connected","max":64,)"
                                   R"("message":"You already have a session with this device."})"));
  EXPECT_EQ(open(first + 63), Result(0, "null"));
  EXPECT_EQ(open(first + 64),
            Result(1, R"({"hint":"too_many_sessions","max":64,)"
                      R"("message":"You already have 64 sessions open. End one to start another."})"));
  EXPECT_EQ(status()["sessions"].array()->size(), 64u);
}

TEST_F(Status, follows_the_sessions_that_this_computer_asked_for) {
  const struct {
    const char* what;
    Change change;
    const char* expected;
  } steps[] = {
      {"registered", [](auto& shared) { shared.status.phase = Phase::ready; }, "ready"},
      {"asked", [&](auto& shared) { open_outgoing_session(shared.sessions, 111'111'111); }, "outgoing: outgoing"},
      {"accepted", [&](auto& shared) { shared.sessions[0].phase = Phase::negotiating; }, "negotiating: negotiating"},
      {"asked another", [&](auto& shared) { open_outgoing_session(shared.sessions, 222'222'222); },
       "negotiating: negotiating, outgoing"},
      {"the other runs", [&](auto& shared) { shared.sessions[1].phase = Phase::active; },
       "active: negotiating, active"},
      {"its connection is lost", [&](auto& shared) { shared.sessions[1].link.stop.emplace().raise(); },
       "closing: negotiating, closing"},
      {"it is gone", [&](auto& shared) { remove_session_entry(shared.sessions, shared.sessions[1].id); },
       "negotiating: negotiating"},
      {"registration stops", [](auto& shared) { shared.stopping.raise(); }, "closing: closing"},
      {"all closed", [](auto& shared) { close_all_sessions(shared.sessions, "Bye"); }, "ready"},
  };
  for (const auto& step : steps) {
    change(step.change);
    EXPECT_EQ(phases(status()), step.expected) << step.what;
  }
}

/// The session that this computer hosts, as the registration writes it.
TEST_F(Status, follows_the_session_that_this_computer_hosts) {
  const Uuid session = Uuid::random();
  const async::StopFlag stop;
  const struct {
    const char* what;
    Change change;
    const char* expected;
  } steps[] = {
      {"asked", [&](auto& shared) { shared.status.phase = Phase::incoming, shared.status.session = session; },
       "incoming"},
      {"answered", [](auto& shared) { shared.status.phase = Phase::deciding; }, "deciding"},
      {"accepted",
       [&](auto& shared) {
         shared.status.phase = Phase::negotiating;
         shared.status.sharing = true;
         shared.link.stop = stop;
       },
       "negotiating"},
      {"running", [](auto& shared) { shared.status.phase = Phase::active; }, "active"},
      {"stopped", [&](auto&) { stop.raise(); }, "closing"},
      {"over", [](auto& shared) { shared.status.phase = Phase::ready, shared.status.session.reset(); }, "ready"},
  };
  for (const auto& step : steps) {
    EXPECT_EQ(register_change(step.change), Result(0, "true"));
    EXPECT_EQ(phases(status()), step.expected) << step.what;
  }
  EXPECT_EQ(*status()["sharing"].boolean(), false) << "nobody watches any more";
}

TEST_F(Status, tells_how_the_pictures_of_the_shown_session_come) {
  const Uuid shown = open_active_session();
  change([&](EngineSharedState& shared) {
    SessionEntry& entry = *find_session_entry(shared.sessions, shown);
    entry.connection_path = "relay";
    entry.connection_protocol = "tcp";
    entry.bitrate_kbps = 800;
    entry.video_stalled = true;
  });
  EXPECT_THAT(call("remote_status").second,
              testing::EndsWith(R"(,"connection_path":"relay","connection_protocol":"tcp","bitrate_kbps":800,)"
                                R"("video_stalled":true})"));
  change([&](EngineSharedState& shared) { remove_session_entry(shared.sessions, shown); });
  EXPECT_THAT(call("remote_status").second, testing::EndsWith(R"("unattended_allowed":null,"video_stalled":false})"));
}

TEST_F(Status, shows_a_stopped_session_without_what_it_was_allowed) {
  open_active_session();
  change([](EngineSharedState& shared) {
    SessionEntry& entry = shared.sessions[0];
    entry.control = entry.files = true;
    entry.recording = {session::RecordingPhase::recording, {}};
    entry.link.stop->raise();
  });
  const json::Value answer = status();
  for (const json::Value& shown : {answer, (*answer["sessions"].array())[0]}) {
    EXPECT_EQ(shown["message"].text(), stopped);
    EXPECT_FALSE(*shown["control"].boolean() || *shown["files"].boolean());
    EXPECT_TRUE(shown["recording"].is_null());
  }
  change([](EngineSharedState& shared) {
    EXPECT_EQ(shared.sessions[0].phase, Phase::active) << "the registration cleans up, not the snapshot";
  });
}

TEST_F(Status, is_known_to_the_other_people_of_this_computer) {
  const async::Runtime runtime{{}};
  const auto news = runtime.spawn(session::tell_other_engines(core()));
  const auto becomes_marked = [](bool marked) {
    const std::filesystem::path marker = platform::user_session_marker_path().value();
    return test::eventually([&] { return std::filesystem::exists(marker) == marked; });
  };
  EXPECT_TRUE(becomes_marked(false));
  open_active_session();
  EXPECT_TRUE(becomes_marked(true));
  change([](EngineSharedState& shared) { shared.sessions.clear(); });
  EXPECT_TRUE(becomes_marked(false));
}

TEST_F(Status, hides_a_support_code_that_has_expired) {
  for (const auto& [left, shown] : {std::pair(1min, true), std::pair(0min, false)}) {
    change([&, left = left](EngineSharedState& shared) {
      shared.status.support_code = SecretText("A1B2");
      shared.status.support_code_expiry = BootClock::now() + left;
    });
    EXPECT_EQ(status()["support_code"], shown ? json::Value("A1B2") : json::Value());
  }
}

TEST_F(Status, counts_down_a_session_that_was_opened_with_a_password) {
  open_active_session();
  change([](EngineSharedState& shared) { shared.sessions[0].password_limit = {true, BootClock::now() + 90s + 500ms}; });
  const json::Value left = status()["password_session"];
  EXPECT_EQ(left["seconds_left"], json::Value(90));
  EXPECT_THAT(std::string(left["ends_at"].text().value()), testing::MatchesRegex("20..-..-..T..:..:..Z"));

  change([](EngineSharedState& shared) { shared.sessions.clear(); });
  EXPECT_TRUE(status()["password_session"].is_null());
  open_active_session();
  EXPECT_TRUE(status()["password_session"].is_null()) << "the next session has no limit yet";
}

TEST_F(Status, tells_times_by_the_clock_that_people_see) {
  note_service_time(unix_seconds() - 3600);
  open_active_session();
  const Uuid old = Uuid::random();
  change([&](EngineSharedState& shared) {
    shared.sessions[0].password_limit = {true, BootClock::now() + 90s};
    shared.status.invitations = {{.invitation = old, .expires_at = unix_seconds()}};
  });
  EXPECT_GE(status()["password_session"]["ends_at"].text(), format_utc_timestamp(unix_seconds()));
  EXPECT_EQ(call("remote_join", fmt::format(R"({{"invitation":"{}"}})", old.text()).c_str()).second,
            "This invitation has expired");
  note_service_time(unix_seconds());
}

TEST_F(Status, measures_how_pictures_arrive) {
  open_active_session();
  const auto quality_after = [&](Duration silence) {
    change([&](EngineSharedState& shared) {
      const BootInstant now = BootClock::now() - silence;
      restart_session_entry_clock(shared.sessions[0], now - 2s);
      update_received_pictures(shared.sessions[0], 60, now);
    });
    return (*status()["sessions"].array())[0]["quality"];
  };
  const json::Value flowing = quality_after(1s);
  EXPECT_EQ(flowing["pictures"], json::Value(60));
  EXPECT_EQ(flowing["pictures_per_second"], json::Value(30.0));
  EXPECT_NEAR(std::get<std::uint64_t>(*flowing["picture_age_ms"].number()), 1000, 900);
  const json::Value silent = quality_after(3s);
  EXPECT_EQ(silent["pictures"], json::Value(60));
  EXPECT_EQ(silent["pictures_per_second"], json::Value(0.0));
}

TEST_F(Status, an_outdated_registration_changes_nothing) {
  const auto fail = [](EngineSharedState& shared) { shared.status.phase = Phase::error; };
  change([](EngineSharedState& shared) { ++shared.generation; });
  EXPECT_EQ(register_change(fail), Result(0, "false"));
  change([](EngineSharedState& shared) { --shared.generation, shared.stopping.raise(); });
  EXPECT_EQ(register_change(fail), Result(0, "false"));
  EXPECT_EQ(phases(status()), "offline");
}

TEST_F(Status, another_hosted_session_begins_without_anything_of_the_last) {
  const Uuid first = Uuid::random();
  const async::StopFlag stop;
  auto [input, events] = async::make_queue<session::InputRequest>(1);
  register_change([&](EngineSharedState& shared) {
    shared.status.session = first;
    shared.follow_session_change();
    shared.status.consent = first;
    shared.status.control = shared.status.sharing = true;
    shared.status.peer_features = {"join"};
    shared.link.stop = stop;
    shared.link.input = std::move(input);
  });
  register_change([](EngineSharedState& shared) { EXPECT_TRUE(shared.link.input) << "nothing changed"; });
  EXPECT_FALSE(stop.is_raised());

  register_change([](EngineSharedState& shared) { shared.status.session = Uuid::random(); });
  EXPECT_TRUE(stop.is_raised());
  EXPECT_TRUE(events.try_take().has_value()) << "the queue ends with its sender";
  const json::Value next = status();
  EXPECT_FALSE(*next["control"].boolean());
  EXPECT_TRUE(*next["sharing"].boolean());
  EXPECT_TRUE(next["peer_features"].array()->empty());

  register_change([](EngineSharedState& shared) { shared.status.session.reset(); });
  const json::Value none = status();
  EXPECT_FALSE(*none["sharing"].boolean());
  EXPECT_TRUE(none["consent"].is_null());
}

}  // namespace
}  // namespace zelto::engine
