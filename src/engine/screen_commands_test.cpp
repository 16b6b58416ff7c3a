/*
 * Covers the commands around the screen: listing displays, copying the connection number, passing
 * on drawings and waking another computer. The engine starts in front of a scripted X server with
 * two monitors, which the tests can also stop or question. For drawings the test places a queue in
 * the link of an active session and holds its receiving end.
 */
#include "engine/engine_test.hpp"
#include "platform/linux/x11_connection.hpp"
#include "platform/scripted/virtual_server.hpp"

namespace zelto::engine {
namespace {

/// The desktop in front of which an engine starts.
struct Desktop {
  Desktop() {
    server.set_monitors({{"left", {0, 0, 640, 480}}, {"right", {640, 0, 360, 500}}});
    ::setenv("DISPLAY", server.display().c_str(), 1);
  }
  ~Desktop() { ::unsetenv("DISPLAY"); }
  platform::VirtualServer server{{1000, 500}};
};

// Desktop comes first among the bases, so DISPLAY is set before the engine is made and is removed
// only after the engine is gone.
class ScreenCommands : Desktop, public TestEngine {
protected:
  using Desktop::server;
};

TEST_F(ScreenCommands, list_the_displays) {
  // Id and name follow from the monitors above: the second one, at 640,0 with 360 by 500 pixels,
  // becomes "dxgi:0:1:right" and "right · 360 × 500".
  EXPECT_EQ(call("capture_targets"),
            Result(0, R"([{"full_display":true,"id":"dxgi:0:0:left","name":"left · 640 × 480"},)"
                      R"({"full_display":true,"id":"dxgi:0:1:right","name":"right · 360 × 500"}])"));
  server.stop();
  EXPECT_EQ(call("capture_targets"), Result(1, "capture target is no longer available"));
}

TEST_F(ScreenCommands, copy_the_number_of_this_computer) {
  const auto has_owner = [&] {
    // Asks the X server over a connection of its own who holds the clipboard, so the check does
    // not depend on the engine's answer.
    const auto x = platform::X11Connection::open(server.display()).value();
    const auto owner = x->reply(xcb_get_selection_owner_reply, xcb_get_selection_owner(*x, x->atom("CLIPBOARD")));
    return owner.value()->owner != XCB_NONE;
  };
  EXPECT_EQ(call("copy_connection_id"), Result(1, "Make this computer available before copying its connection ID"));
  // A refused copy must leave the clipboard without an owner.
  EXPECT_FALSE(has_owner());
  change([](EngineSharedState& shared) { shared.status.host = 123'456'789; });
  EXPECT_EQ(call("copy_connection_id"), Result(0, "null"));
  EXPECT_TRUE(has_owner());
}

TEST_F(ScreenCommands, hand_drawings_to_the_session_that_is_watched) {
  const Uuid session = open_active_session();
  const auto draw = [&](const std::string& id, const std::string& message) {
    return call("remote_draw", fmt::format(R"({{"session":"{}","message":{}}})", id, message).c_str());
  };
  const std::string undo = R"({"kind":"undo"})", id = session.text();
  EXPECT_EQ(draw(id, undo), Result(0, "false")) << "the host knows no drawings";
  // With room for one message, the first undo in the table fills the queue and the second finds it
  // busy. The rows therefore depend on their order.
  auto [sender, drawings] = async::make_queue<wire::drawing::Message>(1);
  change([&](EngineSharedState& shared) { find_session_entry(shared.sessions, session)->link.drawing = sender; });
  // An unknown session alone gives false, but together with an invalid stroke it gives the
  // failure: the message is checked before the session is looked for.
  const std::tuple<std::string, std::string, Result> cases[] = {
      {id, undo, {0, "true"}},
      {id, undo, {1, "The drawing transport is busy"}},
      {Uuid::random().text(), undo, {0, "false"}},
      {Uuid::random().text(),
       R"({"kind":"stroke","id":1,"tool":"pen","color":0,"width":0,"points":[[1,2]],"done":true})",
       {1, "invalid drawing message"}},
      {id, R"({"kind":"circle"})", {1, "Missing or invalid argument: message"}},
      {"", undo, {1, "Missing or invalid argument: session"}},
  };
  for (const auto& [target, message, answer] : cases) EXPECT_EQ(draw(target, message), answer) << message;
  // Once nobody receives, the answer is false again, as for a host without drawings, and not a
  // failure.
  drawings = {};
  EXPECT_EQ(draw(id, undo), Result(0, "false"));
}

TEST_F(ScreenCommands, wake_nobody_without_an_address) {
  // An empty list and one with five entries share a sentence. The single entry has eleven digits,
  // one short of a network address, and is refused for its form.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"macs":[]})", "No network address is known for this computer yet"},
      {R"({"macs":["a","b","c","d","e"]})", "No network address is known for this computer yet"},
      {R"({"macs":["02112233445"]})", "Invalid network address"},
      {R"({})", "Missing or invalid argument: macs"},
  };
  for (const auto& [arguments, sentence] : cases) EXPECT_EQ(call("wake_on_lan", arguments), Result(1, sentence));
}

}  // namespace
}  // namespace zelto::engine
