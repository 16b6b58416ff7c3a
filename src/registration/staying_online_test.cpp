/*
 * Tests how a registration lasts: the waits between attempts, faults of the line, renewal, changes
 * of the account, and several registrations at once. The ReconnectBackoff tests call the class
 * directly. The others start from a computer that is already registered, cause a fault through
 * control() or a change of the account, and then poll the status or the messages that the service
 * has received. Long waits are skipped on the account's clock, while short real sleeps give the
 * engine time to react.
 */
#include <gmock/gmock.h>

#include "account/failure_of.hpp"
#include "platform/folders.hpp"
#include "registration/computer/reconnect_backoff.hpp"
#include "registration/road_test.hpp"
#include "session/requests/unattended_off.hpp"

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;
using session::EngineStatus;
using session::Phase;

// One object goes through all rows, so each row depends on those before it. Failures at 0 s climb
// from 1 s to 60 s, where the step stays at 6. The first registration of 2 s earns one quick
// attempt after 100 ms, but the next two climb again. After one of 10 s the count starts anew, and
// 4999 ms earns the quick attempt once more, while 5 s gives the ordinary first wait.
TEST(ReconnectBackoff, waits_longer_and_longer) {
  using Milliseconds = std::chrono::milliseconds;
  struct Step {
    Duration registered_for;
    Milliseconds base;
    int shown;
  };
  const Step steps[] = {{0s, 1s, 1},  {0s, 2s, 2},  {0s, 4s, 3},  {0s, 8s, 4},        {0s, 16s, 5},
                        {0s, 30s, 6}, {0s, 60s, 6}, {0s, 60s, 6}, {2s, 100ms, 0},     {2s, 1s, 1},
                        {2s, 2s, 2},  {10s, 1s, 1}, {0s, 2s, 2},  {4999ms, 100ms, 0}, {5s, 1s, 1}};
  ReconnectBackoff backoff;
  for (const auto& [registered_for, base, shown] : steps) {
    const Duration delay = backoff.next_reconnect_delay(registered_for);
    EXPECT_GE(delay, base);
    // The random part is at most 300 ms for the quick attempt and 500 ms for the others.
    EXPECT_LE(delay, base + (base == 100ms ? 300ms : 500ms));
    EXPECT_EQ(backoff.step(), shown);
  }
}

// With three addresses the second and third are tried after exactly 1 s each. Only the return to
// address 0 waits long, by the count of all failures: the third gives 4 s and the sixth 30 s, as
// in the table of the test above.
TEST(ReconnectBackoff, tries_each_address_soon_and_then_waits) {
  ReconnectBackoff backoff(3);
  const std::pair<std::size_t, Duration> steps[] = {{1, 1s}, {2, 1s}, {0, 4s}, {1, 1s}, {2, 1s}, {0, 30s}, {1, 1s}};
  for (const auto& [address, delay] : steps) {
    const Duration chosen = backoff.next_reconnect_delay(0s);
    EXPECT_EQ(backoff.address(), address);
    EXPECT_GE(chosen, delay);
    // Only the wait before a new round has a random part.
    EXPECT_LE(chosen, delay + (address == 0 ? 500ms : 0ms));
  }
}

/// The computer at the front desk, and what may happen to it.
class StayingOnline : public RoadTest {
protected:
  // Each test begins only after the first registration is complete, so its messages are not taken
  // for those of a later one.
  StayingOnline() {
    desk.go_online();
    wait_for_registration();
  }

  void expect_ready() {
    EXPECT_TRUE(eventually([&] { return desk.status().phase == Phase::ready; })) << shown();
  }

  std::string message() { return desk.status().message; }
  std::string shown() { return std::string(json::word_of(desk.status().phase)) + ": " + message(); }

  // Moves only the clock of this computer's account. Times measured with SteadyClock do not
  // include what is skipped.
  void pass(Duration time) { desk.registration.core.account->clock.skip(time); }

  /// "fine", or why not.
  std::string sentence_of(async::Awaitable<> work) {
    // Success has no error, so one with the text "fine" stands in and both outcomes can be
    // compared as strings.
    return run(account::failure_of(std::move(work))).value_or(EngineError("fine")).what();
  }

  // Identity and key come from the same ticket, so the enrollment fits the device until a test
  // changes one of them.
  backend::DeviceEnrollment enrollment_of(std::string_view device, std::string email) {
    const wire::DeviceTicket ticket = ticket_of(device, std::move(email));
    const wire::DeviceLoginChallenge& identity = ticket.identity;
    return {.identity = {.profile = identity.profile, .organization = identity.tenant},
            .device = identity.device,
            .generation = identity.generation,
            .connection_id = identity.connection_id,
            .key = ticket.public_key};
  }

  /// What the engine has said to the service since the last call, as "renew capabilities".
  std::string heard() {
    std::string text;
    const json::Value messages = control("connection_messages");
    for (const json::Value& message : *messages.array()) {
      text.append(text.empty() ? "" : " ").append(*message["type"].text());
    }
    return text;
  }

  /// Until the computer has said its last word at the beginning, and shows that it is registered.
  void wait_for_registration() {
    std::string all;
    const auto is_registered = [&] {
      // Each call returns only what is new, so the parts are collected. A status of ready alone
      // would not do, as it may still be that of the line just lost.
      all += heard();
      return all.find("configure_unattended") != all.npos;
    };
    EXPECT_TRUE(eventually(is_registered, 20s)) << shown();
    expect_ready();
  }

  // Messages heard before the fault must have been fetched with heard() first, or an old
  // configure_unattended would count as the new registration.
  Duration time_until_back() {
    const Instant begin = SteadyClock::now();
    wait_for_registration();
    return SteadyClock::now() - begin;
  }

  template <class Change>
  void change_account(Change change) {
    // The lambda captures nothing and gets both values as parameters, which live in the frame of
    // the coroutine. The lock is a temporary of the whole expression, so it is held while change
    // runs.
    run([](std::shared_ptr<account::Account> account, Change change) -> async::Awaitable<> {
      change(*co_await account->state.lock());
    }(desk.registration.core.account, std::move(change)));
  }

  Computer desk{*this, "Front desk", "max@example.com"};
};

// Covers a broken line, closing codes, a ready message for another host, an unknown message and a
// binary frame. After each, the computer must be back under its own number.
TEST_F(StayingOnline, a_lost_line_is_back_within_seconds) {
  const std::pair<const char*, const char*> faults[] = {
      {"cut", "{}"},
      {"hang_up", R"({"code":1012})"},
      {"hang_up", R"({"code":1008})"},  // final, but not for a computer that was registered
      {"say", R"({"message":{"type":"ready","host":200000001,"protocol":2}})"},
      {"say", R"({"message":{"type":"nonsense"}})"},
      {"send_frame", R"({"opcode":2,"size":10})"},
  };
  for (const auto& [fault, arguments] : faults) {
    // Empties the list of messages, so that time_until_back() waits for the new registration.
    heard();
    pass(5s);  // a registration that ends sooner is no good one
    // An empty colleague is added so that the list has something to lose when the line goes.
    desk.change([](session::EngineSharedState& shared) { shared.status.colleagues.emplace_back(); });
    control(fault, arguments);
    EXPECT_LT(time_until_back(), 5s) << fault << arguments;
    EXPECT_EQ(desk.status().host, front_desk);
    EXPECT_TRUE(desk.status().colleagues.empty()) << "nobody is there any more";
  }
}

// Each fault spoils one opening, by an HTTP status or by an altered message, and none of them may
// be final for a computer that was registered before.
TEST_F(StayingOnline, an_opening_that_fails_is_tried_again) {
  const char* faults[] = {R"({"status":503})", R"({"status":401})",
                          R"({"type":"device_challenge","members":{"type":"ready","host":1,"protocol":2}})",
                          R"({"type":"device_challenge","alter":["challenge","generation"]})",
                          R"({"type":"ready","members":{"protocol":1}})"};
  for (const char* fault : faults) {
    pass(5s);
    // Set before the cut, because it is meant for the opening that follows.
    control("connection_fault", fault);
    control("cut");
    // The phase must first leave ready, or the next wait would be content with the status of the
    // old line.
    EXPECT_TRUE(eventually([&] { return desk.status().phase != Phase::ready; })) << fault;
    EXPECT_TRUE(eventually([&] {
      // Each poll skips another 100 ms, so the wait before the next attempt passes quickly.
      pass(100ms);
      return desk.status().phase == Phase::ready;
    })) << fault
        << shown();
  }
}

// The renewal is due after 600 s, and a new sign-in brings another one sooner. When the
// confirmation is withheld, the line is given up 20 s after the request.
TEST_F(StayingOnline, the_computer_s_authorization_is_renewed_in_time) {
  const auto is_renewed = [&] { return heard().find("renew") != std::string::npos; };
  heard();
  pass(599s);
  // Time enough for a renewal that comes too early to show itself, yet less than the second that
  // is still missing.
  std::this_thread::sleep_for(400ms);
  EXPECT_EQ(heard(), "");
  pass(1s);
  EXPECT_TRUE(eventually(is_renewed));

  const json::Value token = control("token", R"({"email":"max@example.com","seconds":3000})");
  change_account([&](account::AccountState& state) { state.tokens->access_token = SecretText(*token.text()); });
  std::this_thread::sleep_for(1100ms);
  EXPECT_EQ(heard(), "") << "not so soon after the last time";
  // Set before the renewal is due, so that its confirmation is the one held back.
  control("connection_fault", R"({"type":"renewed","withhold":true})");
  pass(31s);
  EXPECT_TRUE(eventually(is_renewed)) << "there is a new sign-in";
  std::this_thread::sleep_for(100ms);  // the engine counts from here
  // 19 s are not enough to give up, and the one second skipped below makes it 20 s.
  pass(19s);
  std::this_thread::sleep_for(400ms);
  EXPECT_EQ(heard(), "");
  pass(1s);
  EXPECT_LT(time_until_back(), 5s) << "the renewal was not confirmed";
}

// A sign-in that is gone for the moment must not end the registration: after five skipped minutes
// it is still connecting, and it becomes ready when the account is authenticated again.
TEST_F(StayingOnline, a_sign_in_that_is_being_renewed_is_waited_for) {
  change_account([](account::AccountState& state) { state.phase = account::Phase::signed_out; });
  EXPECT_TRUE(eventually([&] { return message().starts_with("Connection lost; sharing stopped. Reconnecting"); }));
  for (int i = 0; i < 5; ++i) {
    pass(60s);
    std::this_thread::sleep_for(50ms);
  }
  EXPECT_EQ(desk.status().phase, Phase::connecting);
  change_account([](account::AccountState& state) { state.phase = account::Phase::authenticated; });
  // Skips whatever wait is left before the next attempt.
  pass(60s);
  expect_ready();
}

// A changed profile is final in both cases, but with different words: first a running registration
// notices the change, then a new one is begun with a profile that the authority does not accept.
TEST_F(StayingOnline, ends_when_it_would_be_for_somebody_else) {
  change_account([](account::AccountState& state) { state.authorization->profile = Uuid::random(); });
  EXPECT_TRUE(eventually([&] { return desk.status().phase == Phase::error; }));
  EXPECT_EQ(message(), "Account authorization changed; register again");

  change_account([](account::AccountState& state) { state.authorization->profile = Uuid::random(); });
  desk.go_online();
  EXPECT_TRUE(eventually([&] { return desk.status().phase == Phase::error; }));
  EXPECT_EQ(message(), "The identity authority did not authorize this account and device");
}

// The key is replaced while the line is up, which changes nothing yet. Only the cut forces a new
// opening, where the key no longer matches the enrollment and the attempts end with an error.
TEST_F(StayingOnline, ends_when_the_enrollment_is_for_another_key) {
  const session::EngineCore& core = desk.registration.core;
  run(disconnect_device(core));
  const mode::SupportHost helped{enrollment_of("Front desk", "max@example.com")};
  run(start_registration(core, helped, desk.registration.identity));
  // For a support host this message marks the complete registration, as configure_unattended does
  // for an attended one.
  EXPECT_TRUE(eventually([&] { return heard().find("configure_support_host") != std::string::npos; }));
  *desk.registration.identity->lock("") = account::DeviceIdentity::generate();
  control("cut");
  EXPECT_TRUE(eventually([&] {
    pass(100ms);
    return desk.status().phase == Phase::error;
  })) << shown();
  EXPECT_EQ(message(), "The saved device key does not match its enrollment");
}

// Revoking the account leads to offline and not to connecting, unlike the phase signed_out, which
// is waited for.
TEST_F(StayingOnline, ends_with_the_sign_in) {
  change_account([](account::AccountState& state) { revoke_account_operations(state); });
  EXPECT_TRUE(eventually([&] { return desk.status().phase == Phase::offline; }));
  EXPECT_EQ(message(), "Disconnected; remote media has stopped");
}

/// What the service says to the person at the computer, and what the application then sees of it.
TEST_F(StayingOnline, the_service_s_word_is_shown) {
  // look turns the part of the status that matters into text, so that one loop can compare all
  // cases.
  struct Case {
    const char* message;
    std::function<std::string(const EngineStatus&)> look;
    const char* expected;
  };
  const auto code = [](const EngineStatus& now) {
    return fmt::format("{} {} {}", now.code_required, now.support_code ? now.support_code->view() : "none",
                       now.support_code_expiry.has_value());
  };
  const auto pairing = [](const EngineStatus& now) {
    return fmt::format("{}, {}", now.pairing.has_value(), now.pairing_message.value_or("none"));
  };
  const auto online = [](const EngineStatus& now) { return fmt::format("{}", fmt::join(now.online, " ")); };
  const auto unattended = [](const EngineStatus& now) { return std::to_string(now.unattended_enabled); };
  const char* prompt = R"({"type":"pairing_status","confirmed":false,"failed":false,"pending":
      {"request_id":"d0000000-0000-4000-8000-000000000001","provider_name":"P","customer_name":"C"}})";
  // The order matters, since all cases run on one registration. The second presence message does
  // not name 300000001, yet it stays online, and the numbers are shown in ascending order. A
  // lifetime of 65535 shows no expiry, where 600 shows one. With confirmed and failed both true,
  // the failure is what is shown. An unset unattended_allowed would print 1, so the 0 must come
  // from the message.
  const Case cases[] = {
      {R"({"type":"support_code","required":true,"code":"0123456789ab","lifetime_seconds":600})", code,
       "true 0123456789ab true"},
      {R"({"type":"support_code","required":true,"code":"ba9876543210","lifetime_seconds":65535})", code,
       "true ba9876543210 false"},
      {R"({"type":"support_code","required":false,"code":null,"lifetime_seconds":9})", code, "false none false"},
      {prompt, pairing, "true, none"},
      {R"({"type":"pairing_status","pending":null,"confirmed":true,"failed":true})", pairing,
       "false, Device pairing is unavailable. Ask the company owner to resend the request."},
      {R"({"type":"pairing_status","pending":null,"confirmed":true,"failed":false})", pairing,
       "false, This computer is paired. Its connection ID stays the same."},
      {R"({"type":"pairing_status","pending":null,"confirmed":false,"failed":false})", pairing,
       "false, No current pairing request."},
      {R"({"type":"presence","online":[300000001,200000002]})", online, "200000002 300000001"},
      {R"({"type":"presence","online":[200000002,100000001]})", online, "100000001 200000002 300000001"},
      {R"({"type":"device_policy","unattended_default":true,"unattended_allowed":false})",
       [](const EngineStatus& now) { return std::to_string(now.unattended_allowed.value_or(true)); }, "0"},
      {R"({"type":"unattended_status","enabled":true})", unattended, "0"},
  };
  // Unattended access is on at the start, so the 0 of the last case is a change and not the
  // initial value.
  EXPECT_TRUE(eventually([&] { return desk.status().unattended_enabled; }));
  EXPECT_EQ(message(), "Ready for an attended connection");
  session::set_one_time_password_marker(true);
  for (const auto& [said, look, expected] : cases) {
    // Doubled braces stand for single ones in the format, so each case is wrapped as the member
    // "message".
    control("say", fmt::format(R"({{"message":{}}})", said));
    EXPECT_TRUE(eventually([&] { return look(desk.status()) == expected; })) << look(desk.status()) << said;
  }
}

// Starting the same mode again is no error and changes nothing, while another mode is refused
// until the first has ended. connect_device may replace a support host, except while a session is
// active.
TEST_F(StayingOnline, one_registration_at_a_time) {
  constexpr const char* refused = "This device is already registered or connecting";
  const session::EngineCore& core = desk.registration.core;
  const auto start = [&](RegistrationMode mode) {
    return sentence_of(start_registration(core, std::move(mode), desk.registration.identity));
  };
  const mode::SupportHost helped{enrollment_of("Front desk", "max@example.com")};
  EXPECT_EQ(start(mode::Attended()), "fine") << "it runs already";
  EXPECT_EQ(start(helped), refused);
  EXPECT_EQ(sentence_of(disconnect_device(core)), "fine");
  EXPECT_EQ(start(helped), "fine");
  EXPECT_TRUE(eventually([&] { return heard().find("configure_support_host") != std::string::npos; }));
  EXPECT_EQ(start(mode::Attended()), refused);

  // The person's own registration comes first, but interrupts nobody.
  const auto register_person = [&] { return sentence_of(connect_device(core, desk.registration.identity)); };
  // Sets the phase by hand, so that no real session is needed to make the computer look busy.
  const auto set_phase = [&](Phase phase) { desk.change([=](auto& shared) { shared.status.phase = phase; }); };
  set_phase(Phase::active);
  EXPECT_EQ(register_person(), refused);
  set_phase(Phase::ready);
  EXPECT_EQ(register_person(), "fine");
  EXPECT_EQ(start(mode::Attended()), "fine") << "it runs already";

  // Going offline takes as long as the threads of the sessions.
  const async::StopFlag end;
  // Stands for a session that does not finish until end is raised, which keeps the cleanup running
  // for the checks below.
  core.media_owners->start({}, session::MediaOwnerKind::peer, Uuid::random(), 0,
                           [=]() -> async::Awaitable<> { co_await async::take(end); });
  auto leaving = runtime_.spawn(disconnect_device(core));
  // Offline is shown before the cleanup is done. Until then a new registration and a second
  // disconnect are both turned away.
  EXPECT_TRUE(eventually([&] { return desk.status().phase == Phase::offline; }));
  EXPECT_EQ(message(), "Disconnected; sharing and retained video revoked");
  EXPECT_EQ(start(mode::Attended()), refused);
  EXPECT_EQ(sentence_of(disconnect_device(core)), "Session cleanup is already running");
  // Aborting the caller does not end the cleanup: disconnect_for_good still has to wait for it, as
  // the 50 ms show.
  leaving.abort();  // whoever asked for it
  auto quitting = runtime_.spawn(disconnect_for_good(core));
  std::this_thread::sleep_for(50ms);
  EXPECT_FALSE(quitting.try_take());
  end.raise();
  quitting.wait().value();
  EXPECT_EQ(start(mode::Attended()), "fine");
  expect_ready();
}

// Two attempts within one application must not wait for each other, but a second application with
// the same device has to wait until the first lets go.
TEST_F(StayingOnline, one_application_at_a_time) {
  // The folder has to exist before the registrations below begin.
  std::filesystem::create_directories(*platform::identity_folder());
  run(disconnect_device(desk.registration.core));
  auto twice = runtime_.spawn(connect_device(desk.registration.core, desk.registration.identity));
  const Instant begin = SteadyClock::now();
  desk.go_online();
  twice.wait().value();
  EXPECT_LT(SteadyClock::now() - begin, 2s) << "it waits for no other application";
  expect_ready();

  // A second engine with the same device and account plays the other application. It has a clock
  // of its own.
  Computer again{*this, "Front desk", "max@example.com"};
  const auto expect_waiting = [&](Computer& computer) {
    computer.go_online();
    constexpr const char* waits = "Another application has registered this computer; waiting for it to quit";
    EXPECT_TRUE(eventually([&] { return computer.status().message == waits; })) << computer.status().message;
  };
  expect_waiting(again);
  // Waiting has no time limit: after ten skipped minutes the phases are still only "connecting",
  // and the first computer stays ready.
  again.registration.core.account->clock.skip(10min);
  std::this_thread::sleep_for(150ms);
  EXPECT_EQ(again.phases(), "connecting");
  expect_ready();
  // Giving up the registration here is what lets the waiting one become ready, without another
  // request.
  run(disconnect_device(desk.registration.core));
  expect(again, "ready");

  // Now the roles are reversed, and the end of the sign-in must also end the waiting.
  expect_waiting(desk);
  change_account([](account::AccountState& state) { revoke_account_operations(state); });
  EXPECT_TRUE(eventually([&] { return desk.status().phase == Phase::offline; })) << "without a person";
}

// The pause after each start grows from 0 to 78 ms in steps of 2 ms, so the next disconnect meets
// the opening at a different stage. Each must succeed within a second and show offline at once.
TEST_F(StayingOnline, can_end_at_every_moment) {
  for (int i = 0; i < 40; ++i) {
    const Instant begin = SteadyClock::now();
    EXPECT_EQ(sentence_of(disconnect_device(desk.registration.core)), "fine");
    EXPECT_LT(SteadyClock::now() - begin, 1s);
    EXPECT_EQ(desk.status().phase, Phase::offline);
    desk.go_online();
    std::this_thread::sleep_for(i * 2ms);
  }
  // The last start is left alone, to show that 40 interrupted rounds leave nothing behind that
  // blocks a registration.
  expect_ready();
}

}  // namespace
}  // namespace zelto::registration
