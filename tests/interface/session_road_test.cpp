// The whole road of sessions between applications, told step by step: build/release/session_road plays it for a person.

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <chrono>
#include <thread>

#include "base/error.hpp"
#include "platform/scripted/virtual_server.hpp"
#include "platform/scripted/watcher_window.hpp"
#include "support/eventually.hpp"
#include "support/local_services.hpp"
#include "support/signed_in_computer.hpp"
#include "support/test_home.hpp"

namespace zelto::test {
namespace {

using namespace std::chrono_literals;

/// Computers of one person. Two have a screen.
class SessionRoad : public TestHome {
protected:
  // The name serves both as the computer's name and as its folder under home_. The computer is
  // null until open() and again after a reset, and the helpers below use it without checking.
  struct Place {
    const char* name;
    std::unique_ptr<SignedInComputer> computer;
  };

  void open(Place& place, const std::string& display = "") {
    // Opening a place again uses the same folder, so a computer that comes back finds what it had
    // stored there.
    place.computer = std::make_unique<SignedInComputer>(home_ / place.name, place.name, "pia@example.com", display);
  }

  json::Value ask(Place& place, std::string_view command, json::Value arguments = json::object({})) {
    return place.computer->call(command, arguments);
  }
  json::Value ask_about(Place& place, std::string_view command, const json::Value& session) {
    return ask(place, command, json::object({{"session", session}}));
  }

  /// "ready: active" for a computer and the sessions that it asked for.
  static std::string phases(const json::Value& status) {
    std::string text(*status["phase"].text());
    const char* separator = ": ";
    for (const json::Value& session : *status["sessions"].array()) {
      // The exchange hands out ": " before the first session and ", " before each later one. Two
      // sessions give "ready: active, outgoing", and no session leaves just "ready".
      text.append(std::exchange(separator, ", ")).append(*session["phase"].text());
    }
    return text;
  }

  static void tell(const char* step) { fmt::print("\n{}\n", step); }

  /// Waits until a computer shows this, and tells it.
  void expect(Place& place, std::string_view wanted, Duration patience = 20s) {
    const Instant end = SteadyClock::now() + patience;
    json::Value status;
    // The whole text has to match, so a session too many fails as surely as a wrong phase. A miss
    // is reported after the patience runs out, but the test goes on.
    do {
      status = place.computer->status();
    } while (phases(status) != wanted && SteadyClock::now() < end);
    fmt::print("  {:<10} {:<18} {}\n", place.name, phases(status), *status["message"].text());
    EXPECT_EQ(phases(status), wanted) << place.name;
  }

  void expect_all_ready() {
    for (Place* place : {&workshop, &laptop, &tablet}) expect(*place, "ready");
  }

  void expect_message(Place& place, std::string_view beginning) {
    // The result of the wait is dropped on purpose: the status read afterwards is what gets
    // printed and judged, so a failure shows the message that was really there.
    eventually([&] { return place.computer->status()["message"].text()->starts_with(beginning); });
    const json::Value status = place.computer->status();
    fmt::print("  {:<10} {:<18} {}\n", place.name, phases(status), *status["message"].text());
    EXPECT_THAT(std::string(*status["message"].text()), testing::StartsWith(std::string(beginning)));
  }

  void expect_reconnecting(Place& place, bool wanted) {
    const auto is_reconnecting = [&] { return *place.computer->status()["reconnecting"].boolean(); };
    EXPECT_TRUE(eventually([&] { return is_reconnecting() == wanted; })) << place.name;
  }

  /// A member of the status, as soon as there is something in it.
  json::Value wait_for(Place& place, const char* member) {
    const Instant end = SteadyClock::now() + 20s;
    while (SteadyClock::now() < end) {
      json::Value value = place.computer->status()[member];
      // Null and an empty array count as nothing yet. Any other value is returned at once, even
      // false or an empty text.
      if (!value.is_null() && (value.array() == nullptr || !value.array()->empty())) return value;
    }
    // Throwing ends the test here, so callers may use front() on an array they get without
    // checking it.
    throw EngineError(fmt::format("{} gets no {}", place.name, member));
  }

  /// `with` are further arguments.
  json::Value request(Place& from, Place& to, json::Value with = json::object({})) {
    // The host's number is added to the caller's arguments, so `with` has to be a JSON object.
    with.object()->emplace("host", to.computer->number());
    return ask(from, "remote_request", std::move(with));
  }

  void decide(Place& place, bool accept) {
    // The session is taken from the status of the place that decides, so the request must have
    // arrived there. The test waits for "incoming" before it calls this.
    ask(place, "remote_decide",
        json::object({{"decision", json::object({{"session", place.computer->status()["session"]},
                                                 {"accept", accept},
                                                 {"source", "dxgi:0:0:screen"},
                                                 {"confirm", true},
                                                 {"control", true},
                                                 {"clipboard", false},
                                                 {"files", false}})}}));
  }

  LocalServices services_;
  platform::VirtualServer workshop_screen_, laptop_screen_;
  Place workshop{"Workshop", nullptr}, laptop{"Laptop", nullptr}, tablet{"Tablet", nullptr};
};

TEST_F(SessionRoad, leads_from_one_application_to_the_other) {
  tell("Three computers go online");
  open(workshop, workshop_screen_.display());
  open(laptop, laptop_screen_.display());
  open(tablet);
  expect_all_ready();

  tell("The laptop asks for the workshop, whose person says no");
  request(laptop, workshop);
  expect(workshop, "incoming");
  decide(workshop, false);
  expect_all_ready();

  tell("It asks again, and the person agrees");
  json::Value session = request(laptop, workshop);
  expect(laptop, "outgoing: outgoing");
  expect(workshop, "incoming");
  decide(workshop, true);
  expect(workshop, "active");
  expect(laptop, "active: active");
  // Kept for the renewal further down, which must not come earlier than 32 seconds after this
  // moment.
  const Instant begin = SteadyClock::now();

  tell("The laptop invites the tablet, and the person in the workshop agrees");
  ask(laptop, "remote_invite",
      json::object({{"session", session}, {"device", tablet.computer->number()}, {"control", false}}));
  // The tablet can only join with the invitation that its own status shows, so the test waits for
  // it to arrive instead of using the answer to the laptop's call.
  const json::Value invitation = wait_for(tablet, "invitations").array()->front()["invitation"];
  ask(tablet, "remote_join", json::object({{"invitation", invitation}}));
  // The question has a session value of its own in the join request, and the decision must name
  // that one rather than the laptop's session.
  const json::Value question = wait_for(workshop, "join_request")["session"];
  ask(workshop, "remote_decide_join", json::object({{"session", question}, {"accept", true}, {"control", false}}));
  expect(tablet, "active: active");

  tell("The two cannot change places now, and the laptop can read why though the workshop's screen changes");
  ask_about(laptop, "remote_switch_sides", session);
  expect_message(laptop, "Sides cannot be switched");
  // The count is taken before the new window changes the workshop's screen. The loop then looks up
  // to 200 times, 10 ms apart, for another picture, so the second check finds out whether the
  // message outlives it.
  const json::Value received = laptop.computer->status()["received"];
  platform::WatcherWindow window(workshop_screen_.display());
  for (int look = 0; look < 200 && laptop.computer->status()["received"] == received; ++look) {
    std::this_thread::sleep_for(10ms);
  }
  expect_message(laptop, "Sides cannot be switched");

  tell("The tablet has seen enough");
  // Each computer names the session by the id in its own status, so the tablet's close ends its
  // own viewing and the laptop's session stays active.
  ask_about(tablet, "remote_close", wait_for(tablet, "sessions").array()->front()["id"]);
  expect(tablet, "ready");

  tell("The service restarts");
  // New connections are refused before the old ones are cut. The other way round, a computer could
  // be back before anyone saw it reconnecting.
  services_.control("connection_open", json::object({{"open", false}}));
  for (Place* place : {&workshop, &laptop, &tablet}) {
    services_.control("cut", json::object({{"host", place->computer->number()}}));
  }
  // Both have to be seen reconnecting before the service opens again, or the wait for false could
  // succeed before the loss was noticed.
  for (Place* place : {&workshop, &laptop}) expect_reconnecting(*place, true);
  services_.control("connection_open", json::object({{"open", true}}));
  for (Place* place : {&workshop, &laptop}) expect_reconnecting(*place, false);
  expect_message(workshop, "Reconnected; the session continues");
  expect(workshop, "active");
  expect(laptop, "active: active");  // where the next picture replaces that sentence

  tell("The laptop renews the connection");
  // Waits only for what is left of the 32 seconds; when the steps above took longer, this returns
  // at once.
  std::this_thread::sleep_until(begin + 32s);
  ask_about(laptop, "remote_restart", session);
  expect_message(laptop, "Remote video decoded");
  expect(workshop, "active");
  expect(laptop, "active: active");

  tell("The two change places, and back");
  ask_about(laptop, "remote_switch_sides", session);
  // The laptop now shows its screen, so its own phase is "active" and it lists no session that it
  // asked for, while the workshop lists one.
  expect(laptop, "active");
  expect(workshop, "active: active");
  // As the host, the laptop finds the session under "session" in its status, no longer under the
  // id that its request returned.
  ask_about(laptop, "remote_switch_sides", laptop.computer->status()["session"]);
  expect(workshop, "active");
  expect(laptop, "active: active");

  tell("The person in the workshop ends the session");
  ask_about(workshop, "remote_close", workshop.computer->status()["session"]);
  expect_all_ready();

  tell("The laptop comes with a one-time password");
  ask(workshop, "remote_support_code", json::object({{"required", true}}));
  // The code appears in the workshop's status some time after it was asked for, so it is awaited
  // there. With it the session becomes active without a call to decide().
  session = request(laptop, workshop, json::object({{"password", wait_for(workshop, "support_code")}}));
  expect(laptop, "active: active");
  expect(workshop, "active");
  ask_about(laptop, "remote_close", session);
  expect_all_ready();

  tell("Nobody sits in the workshop, and two look after it");
  // Nobody calls decide() here either. The second viewer comes by a request of its own, not by an
  // invitation as before.
  request(laptop, workshop, json::object({{"unattended", true}}));
  expect(laptop, "active: active");
  request(tablet, workshop, json::object({{"unattended", true}}));
  expect(tablet, "active: active");

  tell("The workshop loses its power, and is back");
  // Destroying the computer leaves the laptop's session in place: it falls back to "outgoing" and
  // is not dropped.
  workshop.computer.reset();
  expect(laptop, "outgoing: outgoing");
  open(workshop, workshop_screen_.display());
  // Neither viewer asks again. Their sessions have to become active by themselves once the
  // workshop is back under its old name and folder.
  expect(laptop, "active: active");
  expect(tablet, "active: active");
}

}  // namespace
}  // namespace zelto::test
